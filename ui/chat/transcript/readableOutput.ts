import { isRecord, parseJson } from "../../../common/json.ts"

/** The answer of a tool as one would note it down: JSON without its marks. Any other text stays as it is. */
export function readableOutput(output: string): string {
  if (!/^\s*[[{]/.test(output)) return output
  const data = parseJson(output)
  return isNested(data) ? written(data, "") : output
}

function written(data: object, indent: string): string {
  const deeper = `${indent}  `
  if (Array.isArray(data)) {
    return data
      .map((item) => `${indent}- ${isNested(item) ? written(item, deeper).trimStart() : plain(item, deeper)}`)
      .join("\n")
  }
  return Object.entries(data)
    .map(([name, value]) =>
      isNested(value) ? `${indent}${name}:\n${written(value, deeper)}` : `${indent}${name}: ${plain(value, deeper)}`,
    )
    .join("\n")
}

const isNested = (value: unknown): value is object =>
  Array.isArray(value) ? value.length > 0 : isRecord(value) && Object.keys(value).length > 0

const plain = (value: unknown, indent: string): string =>
  typeof value === "string" ? value.replaceAll("\n", `\n${indent}`) : JSON.stringify(value)
