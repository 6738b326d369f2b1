import type { DocumentCheck } from "../../../common/records/tools.ts"
import { readZip, unpack } from "../zip.ts"

const MAX_PART_BYTES = 500_000_000

/** What really is in a workbook that was written here. */
export function inspectXlsx(file: Uint8Array): DocumentCheck {
  const entries = new Map(readZip(file).map((entry) => [entry.name, entry]))
  const read = (name: string) => {
    const entry = entries.get(name)
    return entry && unpack(entry, MAX_PART_BYTES).toString("utf8")
  }
  const names = [...(read("xl/workbook.xml") ?? "").matchAll(/<sheet\s[^>]*?name="([^"]*)"/g)].map((match) => match[1])
  const sheets: { name: string | undefined; rows: number; cells: number }[] = []
  const warnings: string[] = []
  for (const [index, name] of names.entries()) {
    const xml = read(`xl/worksheets/sheet${index + 1}.xml`)
    if (xml === undefined) {
      warnings.push(`sheet "${name}" has no worksheet part`)
      continue
    }
    const rows = countTags(xml, "row")
    if (rows === 0) warnings.push(`sheet "${name}" is empty`)
    sheets.push({ name, rows, cells: countTags(xml, "c") })
  }
  return { complete: warnings.length === 0, sheets, ...(warnings.length > 0 && { warnings }) }
}

function countTags(xml: string, name: string): number {
  let count = 0
  const opening = `<${name}`
  for (let at = xml.indexOf(opening); at >= 0; at = xml.indexOf(opening, at + opening.length))
    if (/[\s/>]/.test(xml[at + opening.length] ?? "")) count++
  return count
}
