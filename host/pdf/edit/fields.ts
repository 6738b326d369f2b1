import {
  PDFCheckBox,
  PDFDropdown,
  type PDFField,
  type PDFForm,
  PDFOptionList,
  PDFRadioGroup,
  PDFTextField,
} from "@cantoo/pdf-lib"
import { messageOf } from "../../../common/failure.ts"
import { asciiFold } from "../text/helvetica.ts"
import { flattenWidgets } from "./flattenWidgets.ts"
import { listed, type Operation } from "./operation.ts"
import type { PdfEditing } from "./pdfEditing.ts"
import { Refusal } from "./refusal.ts"

const MAX_NAMES = 25

export const setField: Operation = async (editing, edit, label) => {
  if (!edit.field) throw new Refusal("`field` must be the form field's name (inspect_pdf lists them).")
  const fields = formOf(editing).getFields()
  const field = fields.find((one) => one.getName() === edit.field)
  if (!field) {
    const names = fields.slice(0, MAX_NAMES).map((one) => one.getName())
    const has =
      names.length > 0 ? `has: ${listed(names)}${fields.length > MAX_NAMES ? "…" : ""}.` : "has no fillable fields."
    throw new Refusal(`no field called "${edit.field}". This PDF ${has}`)
  }
  try {
    const isFolded = fill(field, edit.value)
    field.defaultUpdateAppearances(await editing.helvetica())
    if (isFolded) editing.notes.push(`${label}: some characters were replaced with plain ASCII.`)
  } catch (error) {
    throw new Refusal(`"${edit.field}" would not take that value: ${messageOf(error)}`)
  }
  return `set "${edit.field}"`
}

function formOf({ document }: PdfEditing): PDFForm {
  try {
    const form = document.getForm()
    // A second form in another format, which would go on to show the old values.
    if (form.hasXFA()) form.deleteXFA()
    return form
  } catch {
    throw new Refusal("this PDF has no form.")
  }
}

/** Answers whether characters had to be replaced. */
function fill(field: PDFField, value: unknown): boolean {
  const text = value === undefined || value === null ? "" : String(value)
  if (field instanceof PDFTextField) {
    const folded = asciiFold(text)
    field.setText(folded.text)
    return folded.changed
  }
  if (field instanceof PDFCheckBox) {
    if (value === true || ["true", "yes", "on"].includes(text)) field.check()
    else field.uncheck()
  } else if (field instanceof PDFDropdown || field instanceof PDFOptionList || field instanceof PDFRadioGroup) {
    const options = field.getOptions()
    const takesAll = field instanceof PDFDropdown && field.isEditable()
    if (!takesAll && !options.includes(text)) throw new Error(`its options are ${listed(options)}`)
    field.select(text)
  } else throw new Error("unsupported field type")
  return false
}

export const flattenForm: Operation = async (editing, _edit, label) => {
  const form = formOf(editing)
  if (form.getFields().length === 0) throw new Refusal("this PDF has no fillable fields to flatten.")
  try {
    form.updateFieldAppearances(await editing.helvetica())
    flattenWidgets(
      editing.document,
      editing.pages.map((page) => page.page),
    )
  } catch (error) {
    throw new Refusal(`the form could not be flattened: ${messageOf(error)}`)
  }
  editing.notes.push(`${label}: the fields are now part of the page — nobody can change the answers, including you.`)
  return "flattened the form"
}
