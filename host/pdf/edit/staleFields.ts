import {
  PDFBool,
  PDFCheckBox,
  PDFDict,
  type PDFDocument,
  PDFName,
  PDFRadioGroup,
  PDFStream,
  type PDFWidgetAnnotation,
} from "@cantoo/pdf-lib"
import { appearanceOf } from "../appearance.ts"
import { copyPdf, loadPdf } from "../document.ts"
import { boxesOf } from "../fieldValues.ts"
import { textsOfDrawings } from "../redact/drawingTexts.ts"
import { foldWording } from "../text/foldText.ts"
import { borderWidth, drawValue, emptyBox, isWritten, shownText, type WrittenField } from "./fieldDrawing.ts"
import type { Typefaces } from "./typefaces.ts"

/** Says of a form that its drawings are out of date, and that viewers have to draw the answers anew. */
const NEEDS_DRAWING = PDFName.of("NeedAppearances")

/**
 * Draws the answers that viewers would have to draw themselves, since their drawings are missing or out of date. Answers
 * the names of the fields for which no typeface has all letters: those are still left to the viewers.
 */
export async function drawStaleFields(document: PDFDocument, typefaces: Typefaces): Promise<string[]> {
  const form = document.getForm()
  const fields = form.getFields()
  const written = fields.filter(isWritten)
  const isStale = form.acroForm.dict.lookup(NEEDS_DRAWING) === PDFBool.True
  const drawings = isStale ? written.flatMap(drawingsOf) : []
  const texts =
    drawings.length > 0 ? await textsOfDrawings(await loadPdf(await copyPdf(document)), drawings) : undefined
  const undrawn: string[] = []
  for (const field of written) {
    const own = drawingsOf(field)
    const text = withoutBlanks(foldWording(shownText(field)))
    const shows = (readings = "") => readings.split("\n").some((reading) => withoutBlanks(reading) === text)
    // One that shows the answer as it is keeps its typeface.
    const isDrawn =
      own.length === field.acroField.getWidgets().length && own.every((one) => !texts || shows(texts.get(one)))
    if (!isDrawn && (await drawValue(field, typefaces)) === undefined) undrawn.push(field.getName())
  }
  for (const field of fields)
    if (field instanceof PDFCheckBox || field instanceof PDFRadioGroup) drawBoxes(field, isStale)
  // Viewers would draw all answers anew, with the few letters that the form has.
  form.acroForm.dict.delete(NEEDS_DRAWING)
  return undrawn
}

const drawingsOf = ({ acroField }: WrittenField) =>
  acroField.getWidgets().flatMap(({ dict }) => appearanceOf(dict) ?? [])

const withoutBlanks = (text: string): string => text.replace(/\s/g, "")

/** Boxes bring drawings for both of their states, but for those of some programs. */
function drawBoxes(field: PDFCheckBox | PDFRadioGroup, isStale: boolean): void {
  const boxes = boxesOf(field)
  if (!boxes.every(({ widget, on }) => drawingsFor(widget)?.lookup(on) instanceof PDFStream)) {
    for (const { widget, on } of boxes) {
      widget.getOrCreateBorderStyle().setWidth(borderWidth(widget.dict))
      // The library only draws a button whose state it finds among its drawings.
      if (!widget.getOnValue() && widget.dict.has(PDFName.of("Rect")))
        widget.setNormalAppearance(widget.dict.context.obj({ [on.decodeText()]: null }))
    }
    const { acroField } = field
    const style = acroField.getDefaultAppearance()
    field.defaultUpdateAppearances()
    // The library writes a typeface into it that the form does not have.
    if (style) acroField.setDefaultAppearance(style)
    else acroField.dict.delete(PDFName.of("DA"))
  }
  for (const { widget, on, isTicked } of boxes) if (isTicked) widget.setAppearanceState(on)
  for (const { widget, isTicked } of isStale ? boxes : []) {
    const drawings = drawingsFor(widget)
    const empty = drawings && !isTicked && !appearanceOf(widget.dict) && emptyBox(widget.dict)
    if (empty) drawings.set(PDFName.of("Off"), empty)
  }
}

function drawingsFor(widget: PDFWidgetAnnotation): PDFDict | undefined {
  const drawings = widget.getAppearances()?.normal
  return drawings instanceof PDFDict ? drawings : undefined
}
