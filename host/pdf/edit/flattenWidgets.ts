import {
  concatTransformationMatrix,
  drawObject,
  PDFArray,
  PDFDict,
  type PDFDocument,
  PDFName,
  PDFNumber,
  type PDFObject,
  type PDFPage,
  PDFRef,
  PDFStream,
  popGraphicsState,
  pushGraphicsState,
} from "@cantoo/pdf-lib"
import { removeReferences } from "../references.ts"

const HIDDEN = 2 | 32

/** Draws what the fields of a form show into the pages, and takes the form away. */
export function flattenWidgets(document: PDFDocument, pages: readonly PDFPage[]): void {
  const { context, catalog } = document
  const gone = new Set<PDFObject>()
  for (const page of pages) {
    for (const ref of page.node.Annots()?.asArray() ?? []) {
      const widget = context.lookup(ref)
      if (!(widget instanceof PDFDict) || widget.get(PDFName.of("Subtype")) !== PDFName.of("Widget")) continue
      gone.add(ref)
      const flags = widget.lookup(PDFName.of("F"))
      const isHidden = flags instanceof PDFNumber && (flags.asNumber() & HIDDEN) !== 0
      const appearance = isHidden ? undefined : appearanceOf(widget)
      if (appearance) drawAppearance(page, widget, appearance)
    }
  }
  catalog.delete(PDFName.of("AcroForm"))
  removeReferences(context, gone)
}

/** The drawing of the state that the field is in. */
function appearanceOf(widget: PDFDict): PDFRef | undefined {
  const states = widget.lookup(PDFName.of("AP"))
  if (!(states instanceof PDFDict)) return undefined
  const normal = states.lookup(PDFName.of("N"))
  const state = widget.lookup(PDFName.of("AS"))
  const ref =
    normal instanceof PDFDict ? (state instanceof PDFName ? normal.get(state) : undefined) : states.get(PDFName.of("N"))
  return ref instanceof PDFRef && widget.context.lookup(ref) instanceof PDFStream ? ref : undefined
}

/** A drawing has a box of its own, which is laid over the field's. */
function drawAppearance(page: PDFPage, widget: PDFDict, appearance: PDFRef): void {
  const { dict } = widget.context.lookup(appearance, PDFStream)
  const [left, bottom, right, top] = boxOf(numbersAt(widget, "Rect"))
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
  const [fromX, fromY, toX, toY] = boxOf(corners)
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

function numbersAt(dict: PDFDict, name: string, otherwise: number[] = []): number[] {
  const list = dict.lookup(PDFName.of(name))
  if (!(list instanceof PDFArray)) return otherwise
  return list.asArray().map((_, index) => {
    const value = list.lookup(index)
    return value instanceof PDFNumber ? value.asNumber() : 0
  })
}

/** Left, bottom, right and top of points. */
function boxOf(points: readonly number[]): [number, number, number, number] {
  const xs = points.filter((_, index) => index % 2 === 0)
  const ys = points.filter((_, index) => index % 2 === 1)
  return [Math.min(...xs), Math.min(...ys), Math.max(...xs), Math.max(...ys)]
}
