import {
  decodePDFRawStream,
  PDFArray,
  PDFCheckBox,
  PDFDropdown,
  type PDFField,
  PDFHexString,
  PDFName,
  type PDFObject,
  PDFOptionList,
  PDFRadioGroup,
  PDFRawStream,
  PDFString,
  PDFTextField,
  type PDFWidgetAnnotation,
} from "@cantoo/pdf-lib"
import { decoded } from "./redact/writtenTexts.ts"

/** What a field of a form holds, as its reader sees it; nothing when it holds nothing that could be told. */
export function fieldValue(field: PDFField): string | boolean | string[] | undefined {
  if (field instanceof PDFTextField) return textIn(field)
  if (field instanceof PDFDropdown || field instanceof PDFOptionList) return selectedOptions(field)
  if (!(field instanceof PDFCheckBox || field instanceof PDFRadioGroup)) return undefined
  const boxes = boxesOf(field)
  const ticked = boxes.find((box) => box.isTicked)?.answer
  if (field instanceof PDFRadioGroup) return ticked
  // Several boxes of one name are one question, and the name of the ticked one is its answer.
  const isOneAnswer = new Set(boxes.map((box) => box.answer)).size < 2
  return isOneAnswer ? ticked !== undefined : (ticked ?? false)
}

/** The text of a text field, however it is kept. */
export function textIn(field: PDFTextField): string | undefined {
  const value = field.acroField.V() as PDFObject | undefined
  if (value instanceof PDFRawStream)
    return decoded(PDFHexString.of(Buffer.from(decodePDFRawStream(value).decode()).toString("hex")))
  return isText(value) ? decoded(value) : undefined
}

const isText = (value: PDFObject | undefined): value is PDFString | PDFHexString =>
  value instanceof PDFString || value instanceof PDFHexString

export type ChoiceField = PDFDropdown | PDFOptionList

/** The form may keep another text for an option than it shows. */
export interface Option {
  readonly stored: string
  readonly shown: string
}

export const optionsOf = ({ acroField }: ChoiceField): Option[] =>
  acroField.getOptions().map(({ value, display }) => ({
    stored: value.decodeText(),
    shown: (display || value).decodeText(),
  }))

export function selectedOptions(field: ChoiceField): string[] {
  const value = field.acroField.V() as PDFObject | undefined
  const values = value instanceof PDFArray ? value.asArray().map((_, index) => value.lookup(index)) : [value]
  const options = optionsOf(field)
  return values.filter(isText).map((one) => {
    const text = one.decodeText()
    return options.find(({ stored }) => stored === text)?.shown ?? text
  })
}

/** One of the boxes or buttons of a question. */
export interface AnswerBox {
  readonly widget: PDFWidgetAnnotation
  /** The state in which it is ticked. */
  readonly on: PDFName
  readonly answer: string
  readonly isTicked: boolean
}

const USUAL_ON = PDFName.of("Yes")
const OFF = PDFName.of("Off")

/** Of a box without drawings, which viewers draw ticked by the name of its state alone. */
function stateOn(widget: PDFWidgetAnnotation): PDFName {
  const state = widget.getAppearanceState()
  return state && state !== OFF ? state : USUAL_ON
}

export function boxesOf({ acroField }: PDFCheckBox | PDFRadioGroup): AnswerBox[] {
  const answers = acroField.getExportValues()
  const widgets = acroField.getWidgets().map((widget) => ({ widget, on: widget.getOnValue() ?? stateOn(widget) }))
  // Some programs tick a box by a name that none of its drawings has.
  const isUnknown = (state: PDFName) => state !== OFF && widgets.every(({ on }) => on !== state)
  return widgets.map(({ widget, on }, index) => {
    const state = widget.getAppearanceState() ?? acroField.getValue()
    const isTicked = state === on || (widgets.length === 1 && isUnknown(state))
    return { widget, on, answer: (answers?.[index] ?? on).decodeText(), isTicked }
  })
}
