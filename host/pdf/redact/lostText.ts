import type { PDFiumDocument } from "@hyzyla/pdfium"
import { type Engine, engineOf, FILLED_AND_OUTLINED, FORM, INVISIBLE, TEXT } from "../text/engine.ts"
import { PageGlyphs } from "../text/glyphs.ts"
import type { PlacedSlice } from "../text/placeSlices.ts"
import { outside } from "./blackBoxes.ts"

// The engine's number for it.
const FOR_SCREENS = 0

/**
 * Whether a page, or a field or comment on it, has letters that are missing from its picture: the rasteriser knows no
 * typefaces but its own few Latin ones and those in the file. Changes the page, so it has to be drawn before.
 */
export function losesText(drawing: PDFiumDocument, number: number, hidden: readonly PlacedSlice[]): boolean {
  const { module, pageIdx } = engineOf(drawing.getPage(number - 1))
  // Only what belongs to the content is read as text.
  module._FPDFPage_Flatten(pageIdx, FOR_SCREENS)
  module._FPDF_ClosePage(pageIdx)
  const page = drawing.getPage(number - 1)
  giveWidth(module, textsOf(module, engineOf(page).pageIdx))
  using glyphs = new PageGlyphs(page)
  const isOutside = outside(hidden, glyphs)
  for (let index = 0; index < glyphs.count; index++)
    if (glyphs.isMissing(index) && !glyphs.isUnseen(index) && isOutside(index)) return true
  return false
}

/** A missing letter that stands alone is as wide as nothing, and such texts are not read. An outline has a width. */
function giveWidth(engine: Engine, texts: readonly number[]): void {
  for (const object of texts) {
    const font = engine._FPDFTextObj_GetFont(object)
    if (!font || engine._FPDFFont_GetIsEmbedded(font)) continue
    if (engine._FPDFTextObj_GetTextRenderMode(object) === INVISIBLE) continue
    engine._FPDFTextObj_SetTextRenderMode(object, FILLED_AND_OUTLINED)
    engine._FPDFPageObj_SetStrokeWidth(object, 1)
    // It is only measured anew when it moves.
    engine._FPDFPageObj_Transform(object, 1, 0, 0, 1, 0, 0)
  }
}

/** The texts of a page, also those in drawings within it. */
function textsOf(engine: Engine, page: number): number[] {
  const texts: number[] = []
  const collect = (count: number, objectAt: (index: number) => number) => {
    for (let index = 0; index < count; index++) {
      const object = objectAt(index)
      const type = engine._FPDFPageObj_GetType(object)
      if (type === TEXT) texts.push(object)
      if (type === FORM)
        collect(engine._FPDFFormObj_CountObjects(object), (inner) => engine._FPDFFormObj_GetObject(object, inner))
    }
  }
  collect(engine._FPDFPage_CountObjects(page), (index) => engine._FPDFPage_GetObject(page, index))
  return texts
}
