import type { DocumentCheck } from "../../../common/records/tools.ts"
import { openPackage, PackageTexts } from "./package.ts"
import { parsePart } from "./paragraphs.ts"

/** What really is in a Word file. */
export function inspectDocx(document: Uint8Array): DocumentCheck {
  const pack = openPackage(document)
  const { entries, xml } = pack
  const { paragraphs, tableCount, insCount, delCount, commentRefs } = parsePart(xml)
  const words = paragraphs.reduce((count, { text }) => count + (text.match(/\S+/g)?.length ?? 0), 0)
  const warnings = [
    ...(words === 0 ? ["the document has no text — it is empty"] : []),
    ...(new PackageTexts(pack).isTemplate
      ? [
          "inside, the file is still a template, which programs open as a new document; any edit_docx makes it a document",
        ]
      : []),
  ]
  return {
    complete: warnings.length === 0,
    paragraphs: paragraphs.length,
    words,
    tables: tableCount,
    tracked_revisions: insCount + delCount,
    comments: commentRefs,
    parts: entries.filter(({ name }) => !name.endsWith("/")).length,
    ...(warnings.length > 0 && { warnings }),
  }
}
