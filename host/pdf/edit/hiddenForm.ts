import { PDFArray, PDFBool, PDFDict, type PDFDocument, PDFName, PDFSignature } from "@cantoo/pdf-lib"
import { textOf } from "../redact/writtenTexts.ts"
import { Refusal } from "./refusal.ts"

const name = PDFName.of

/**
 * Refuses forms whose pages only say "Please wait". All that they hold stands in data of another format, which would be
 * lost, or would go on to be shown as before.
 */
export function refuseHiddenForm(document: PDFDocument, subject = "this form"): void {
  if (hasXfa(document) && (isDrawnAnew(document) || !showsFields(document)))
    throw new Refusal(
      `${subject} keeps its questions and answers in a format of its own (XFA), of which its pages show nothing. It can only be filled and printed in the program that it was made for.`,
    )
}

/** Whether the program that a form was made for draws it from those data, and never shows the pages of the file. */
export const isDrawnAnew = ({ catalog }: PDFDocument): boolean =>
  catalog.lookup(name("NeedsRendering")) === PDFBool.True

/** Answers that were left behind without their template are no form. */
function hasXfa({ catalog }: PDFDocument): boolean {
  const form = catalog.lookup(name("AcroForm"))
  const data = form instanceof PDFDict ? form.lookup(name("XFA")) : undefined
  return data instanceof PDFArray ? data.asArray().some((part) => textOf(part) === "template") : data !== undefined
}

function showsFields(document: PDFDocument): boolean {
  const onPages = new Set(
    document
      .getPages()
      .flatMap((page) => page.node.Annots()?.asArray() ?? [])
      .map((ref) => document.context.lookup(ref)),
  )
  return document
    .getForm()
    .getFields()
    .some(
      (field) => !(field instanceof PDFSignature) && field.acroField.getWidgets().some(({ dict }) => onPages.has(dict)),
    )
}
