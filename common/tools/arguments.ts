import { isRecord, type JsonRecord, parseJson } from "../json.ts"
import type { ToolSchema } from "../records/models.ts"
import type { Parameter } from "./schema.ts"

/**
 * Reads the arguments of a call as its schema describes them. Models write numbers, flags and whole lists as text now
 * and then, which is understood; what cannot be understood or is missing throws one sentence that names it.
 */
export function readArguments(schema: ToolSchema, args: JsonRecord): JsonRecord {
  const { name, parameters } = schema.function
  return readRecord(parameters as unknown as Parameter, args, name, "")
}

/** The same arguments, with each of the words that a schema lists in its capitals: models write "Auto" for "auto". */
export function withKnownWords(parameter: Parameter, given: unknown): unknown {
  const { enum: words, items, properties = {} } = parameter
  if (typeof given === "string") {
    if (!words || words.includes(given)) return given
    return words.find((word) => word.toLowerCase() === given.trim().toLowerCase()) ?? given
  }
  if (Array.isArray(given)) return items ? given.map((item) => withKnownWords(items, item)) : given
  if (!isRecord(given)) return given
  const read = ([name, value]: readonly [string, unknown]) =>
    [name, Object.hasOwn(properties, name) ? withKnownWords(properties[name]!, value) : value] as const
  return Object.fromEntries(Object.entries(given).map(read))
}

function readRecord(parameter: Parameter, value: JsonRecord, tool: string, prefix: string): JsonRecord {
  const read: Record<string, unknown> = { ...value }
  for (const [name, field] of Object.entries(parameter.properties ?? {})) {
    const given = value[name]
    if (given === undefined || given === null) {
      delete read[name]
      if (parameter.required?.includes(name)) throw new Error(`${tool} needs \`${prefix}${name}\`.`)
      continue
    }
    read[name] = readValue(field, given, tool, `${prefix}${name}`)
    const isEmpty = read[name] === "" && field.minLength !== 0
    if (isEmpty && parameter.required?.includes(name)) throw new Error(`${tool} needs \`${prefix}${name}\`.`)
  }
  return read
}

function readValue(parameter: Parameter, given: unknown, tool: string, name: string): unknown {
  const wrong = (kind: string) => new Error(`${tool} needs \`${name}\` as ${kind}.`)
  switch (parameter.type) {
    case "string":
      if (typeof given === "object") throw wrong("text")
      return String(given)
    case "integer":
    case "number": {
      const number = typeof given === "string" && given.trim() === "" ? Number.NaN : Number(given)
      if (typeof given === "object" || !Number.isFinite(number)) throw wrong("a number")
      return number
    }
    case "boolean":
      if (given === "true" || given === "false") return given === "true"
      if (typeof given !== "boolean") throw wrong("true or false")
      return given
    case "array": {
      const items = typeof given === "string" ? parseJson(given) : given
      if (!Array.isArray(items)) throw wrong("a list")
      return items.map((item, index) =>
        parameter.items ? readValue(parameter.items, item, tool, `${name}[${index}]`) : item,
      )
    }
    case "object": {
      const fields = typeof given === "string" ? parseJson(given) : given
      if (!isRecord(fields)) throw wrong("an object")
      return readRecord(parameter, fields, tool, `${name}.`)
    }
    case undefined:
      return given
  }
}
