import { extractText } from "./word/readDocx.ts"
import { xmlDecode } from "./xml.ts"
import { readZip, unpack } from "./zip.ts"

const MAX_PART_BYTES = 100_000_000

/** All words of a Word file, workbook or presentation, each paragraph and cell in a line of its own. */
export function wordsOf(document: Uint8Array): string {
  const entries = readZip(document)
  if (entries.some(({ name }) => name.startsWith("word/"))) return extractText(document)
  return entries
    .filter(({ name }) => /^(?:xl|ppt)\/.*\.xml$/.test(name))
    .map((entry) => {
      const xml = unpack(entry, MAX_PART_BYTES).toString("utf8")
      return xmlDecode(xml.replace(/<\/(?:a:p|si|c)>/g, "\n").replace(/<[^>]*>/g, ""))
    })
    .join("\n")
}
