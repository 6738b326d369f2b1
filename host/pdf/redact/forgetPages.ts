import { PDFArray, PDFDict, type PDFDocument, PDFName, type PDFObject, type PDFPage } from "@cantoo/pdf-lib"
import { removeReferences } from "../references.ts"
import { pruneStructure } from "./structure.ts"

/**
 * Takes out what the rest of the document knows of the pages' content: the fields and comments on them and their part of
 * the structure. Links to the pages stay.
 */
export function forgetPages(document: PDFDocument, pages: readonly PDFPage[]): void {
  if (pages.length === 0) return
  const gone = pruneStructure(document, new Set(pages.map((page) => page.ref)))
  // Pages that were made from one another may share them.
  const others = document.getPages().filter((page) => !pages.some(({ node }) => node === page.node))
  const kept = new Set(others.flatMap(annotationsOn))
  for (const annotation of pages.flatMap(annotationsOn)) if (!kept.has(annotation)) gone.add(annotation)
  forgetAnnotations(document, gone)
}

function annotationsOn({ node }: PDFPage): PDFObject[] {
  const annotations = node.lookup(PDFName.Annots)
  return annotations instanceof PDFArray ? annotations.asArray() : []
}

/** Takes annotations out of the document, and the fields that stand nowhere else. */
export function forgetAnnotations({ context, catalog }: PDFDocument, gone: Set<PDFObject>): void {
  const isGone = (field: PDFObject, depth = 0): boolean => {
    if (gone.has(field)) return true
    const dict = context.lookup(field)
    const kids = dict instanceof PDFDict ? dict.lookup(PDFName.of("Kids")) : undefined
    if (!(kids instanceof PDFArray) || kids.size() === 0 || depth > 50) return false
    // All of them are looked at, since each can hold fields that go.
    const stays = kids.asArray().map((kid) => !isGone(kid, depth + 1))
    if (stays.includes(true)) {
      keepAnswers(dict as PDFDict, stays)
      return false
    }
    gone.add(field)
    return true
  }
  const form = catalog.lookup(PDFName.of("AcroForm"))
  const fields = form instanceof PDFDict ? form.lookup(PDFName.of("Fields")) : undefined
  if (fields instanceof PDFArray) for (const field of fields.asArray()) isGone(field)
  removeReferences(context, gone)
}

/** A question lists the answers that its buttons stand for in the order of the buttons. */
function keepAnswers(field: PDFDict, stays: readonly boolean[]): void {
  const answers = field.lookup(PDFName.of("Opt"))
  if (!(answers instanceof PDFArray) || field.lookup(PDFName.of("FT")) !== PDFName.of("Btn")) return
  field.set(PDFName.of("Opt"), field.context.obj(answers.asArray().filter((_, index) => stays[index] ?? true)))
}
