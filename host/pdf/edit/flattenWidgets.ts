import {
  concatTransformationMatrix,
  drawObject,
  PDFDict,
  type PDFDocument,
  PDFName,
  PDFNumber,
  type PDFObject,
  type PDFPage,
  type PDFRef,
  PDFStream,
  popGraphicsState,
  pushGraphicsState,
} from "@cantoo/pdf-lib"
import { appearanceOf, boxAround, numbersAt, placeOf } from "../appearance.ts"
import { removeReferences } from "../references.ts"

const HIDDEN = 2 | 32

export function isHidden(widget: PDFDict): boolean {
  const flags = widget.lookup(PDFName.of("F"))
  return flags instanceof PDFNumber && (flags.asNumber() & HIDDEN) !== 0
}

/** Draws what the fields of a form show into the pages, and takes the form away. */
export function flattenWidgets(document: PDFDocument, pages: readonly PDFPage[]): void {
  const { context, catalog } = document
  const gone = new Set<PDFObject>()
  for (const page of pages) {
    ownDrawings(page)
    for (const ref of page.node.Annots()?.asArray() ?? []) {
      const widget = context.lookup(ref)
      if (!(widget instanceof PDFDict) || widget.get(PDFName.of("Subtype")) !== PDFName.of("Widget")) continue
      gone.add(ref)
      const appearance = isHidden(widget) ? undefined : appearanceOf(widget)
      if (appearance) drawAppearance(page, widget, appearance)
    }
  }
  catalog.delete(PDFName.of("AcroForm"))
  removeReferences(context, gone)
}

/** Pages often share their drawings. What answers look like must not stay with the others when the page is redacted. */
function ownDrawings({ node }: PDFPage): void {
  const shared = node.Resources()
  const own = shared?.clone() ?? node.context.obj({})
  const drawings = own.lookup(PDFName.XObject)
  own.set(PDFName.XObject, drawings instanceof PDFDict ? drawings.clone() : node.context.obj({}))
  node.set(PDFName.Resources, own)
}

/** A drawing has a box of its own, which is laid over the field's. */
function drawAppearance(page: PDFPage, widget: PDFDict, appearance: PDFRef): void {
  const { dict } = widget.context.lookup(appearance, PDFStream)
  // Viewers take the drawing of a field without it, but not one of the page.
  dict.set(PDFName.of("Type"), PDFName.of("XObject"))
  dict.set(PDFName.of("Subtype"), PDFName.of("Form"))
  const [left, bottom, right, top] = placeOf(widget)
  const [x0, y0, x1, y1] = numbersAt(dict, "BBox")
  const [a, b, c, d, e, f] = numbersAt(dict, "Matrix", [1, 0, 0, 1, 0, 0]) as [
    number,
    number,
    number,
    number,
    number,
    number,
  ]
  const corners = [
    [x0, y0],
    [x1, y0],
    [x0, y1],
    [x1, y1],
  ].flatMap(([x = 0, y = 0]) => [a * x + c * y + e, b * x + d * y + f])
  const [fromX, fromY, toX, toY] = boxAround(corners)
  if (toX === fromX || toY === fromY) return
  const scaleX = (right - left) / (toX - fromX)
  const scaleY = (top - bottom) / (toY - fromY)
  const key = page.node.newXObject("Field", appearance)
  page.pushOperators(
    pushGraphicsState(),
    concatTransformationMatrix(scaleX, 0, 0, scaleY, left - fromX * scaleX, bottom - fromY * scaleY),
    drawObject(key),
    popGraphicsState(),
  )
}
