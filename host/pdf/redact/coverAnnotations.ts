import { PDFDict, type PDFDocument, PDFName, type PDFPage } from "@cantoo/pdf-lib"
import { appearanceOf, placeOf } from "../appearance.ts"
import { loadPdf, savePdf } from "../document.ts"
import { textsOfDrawings } from "./drawingTexts.ts"
import type { Wordings } from "./wordings.ts"
import { textOf } from "./writtenTexts.ts"

/**
 * Blackens the fields and comments on pages that show the words: they are no part of a page's text, but of its picture.
 * Answers the document, saved as it is to be drawn.
 */
export async function coverAnnotations(
  document: PDFDocument,
  pages: readonly PDFPage[],
  wordings: Wordings,
): Promise<Uint8Array> {
  const { context } = document
  const saved = await savePdf(document)
  const annotations = pages.flatMap((page) =>
    (page.node.Annots()?.asArray() ?? []).flatMap((ref) => {
      const annotation = context.lookup(ref)
      return annotation instanceof PDFDict ? [{ page, ref, annotation, drawing: appearanceOf(annotation) }] : []
    }),
  )
  const drawings = annotations.flatMap(({ drawing }) => drawing ?? [])
  const texts = await textsOfDrawings(await loadPdf(saved), drawings)
  const showing = annotations.filter(({ annotation, drawing }) => {
    const drawn = drawing ? texts[drawings.indexOf(drawing)] : ""
    if (drawn === undefined) return true
    return wordings.in([drawn, ...shownTexts(annotation)].join("\n")).length > 0
  })
  if (showing.length === 0) return saved
  for (const { page, ref, annotation } of showing) {
    const [x, y, right, top] = placeOf(annotation)
    // What a page has drawn before it was saved is closed, so this is a drawing of its own.
    const box = context.stream(`q 0 g ${x} ${y} ${right - x} ${top - y} re f Q`)
    page.node.addContentStream(context.register(box))
    const list = page.node.Annots()!
    list.remove(list.asArray().indexOf(ref))
  }
  return savePdf(document)
}

/** What viewers write themselves, whatever drawing there is. A field can have its value from the one above it. */
function shownTexts(annotation: PDFDict, depth = 0): string[] {
  const subtype = annotation.lookup(PDFName.of("Subtype"))
  const isWritten = depth > 0 || subtype === PDFName.of("Widget") || subtype === PDFName.of("FreeText")
  if (!isWritten) return []
  const texts = ["V", "Contents"].flatMap((key) => textOf(annotation.lookup(PDFName.of(key))) ?? [])
  const parent = annotation.lookup(PDFName.of("Parent"))
  return parent instanceof PDFDict && depth < 20 ? [...texts, ...shownTexts(parent, depth + 1)] : texts
}
