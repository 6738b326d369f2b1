import type { DocumentCheck } from "../../../common/records/tools.ts"
import { openPackage } from "./package.ts"
import { parsePart } from "./paragraphs.ts"

/** What really is in a Word file. */
export function inspectDocx(document: Uint8Array): DocumentCheck {
  const { entries, xml } = openPackage(document)
  const { paragraphs, tableCount, insCount, delCount, commentRefs } = parsePart(xml)
  const words = paragraphs.reduce((count, { text }) => count + (text.match(/\S+/g)?.length ?? 0), 0)
  return {
    complete: words > 0,
    paragraphs: paragraphs.length,
    words,
    tables: tableCount,
    tracked_revisions: insCount + delCount,
    comments: commentRefs,
    parts: entries.filter(({ name }) => !name.endsWith("/")).length,
    ...(words === 0 && { warnings: ["the document has no text — it is empty"] }),
  }
}
