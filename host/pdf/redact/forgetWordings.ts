import {
  PDFArray,
  PDFDict,
  type PDFDocument,
  type PDFField,
  PDFName,
  type PDFObject,
  PDFStream,
  StandardFonts,
} from "@cantoo/pdf-lib"
import { containersOf, removeReferences } from "../references.ts"
import { contentOf, isDrawing, isFileSpecification, isMachinery, isPicture } from "./streams.ts"
import { isSearchable, type Wordings } from "./wordings.ts"
import { textOf, writtenTexts } from "./writtenTexts.ts"

const name = PDFName.of

/** Copies of the whole document in the form of the program that made it, or of a form. */
const copies = [name("PieceInfo"), name("XFA")]

/**
 * Takes words out of everything that is not the content of a page: titles, bookmarks, comments, values of fields,
 * descriptions, scripts and attachments. Answers the names of the attachments that had to go.
 */
export async function forgetWordings(document: PDFDocument, wordings: Wordings): Promise<string[]> {
  const { context } = document
  const fields = fieldsWith(document, wordings)
  const containers = containersOf(context)
  for (const container of containers)
    if (container instanceof PDFDict) for (const copy of copies) container.delete(copy)

  const gone = new Set<PDFObject>()
  const contents = pageContents(containers)
  for (const [ref, object] of context.enumerateIndirectObjects()) {
    if (!(object instanceof PDFStream) || isPicture(object) || isDrawing(object) || contents.has(object)) continue
    const content = contentOf(object)
    if (!content || isMachinery(object, content)) continue
    const isAttachment = object.dict.get(name("Type")) === name("EmbeddedFile")
    // Words in packed files can't be found, so these can't stay.
    const isUnreadable = isAttachment && !isSearchable(Buffer.from(content.buffer, content.byteOffset, content.length))
    if (isUnreadable || wordings.inBytes(content).length > 0) gone.add(ref)
  }

  const attachments: string[] = []
  const refs = new Map(context.enumerateIndirectObjects().map(([ref, object]) => [object, ref]))
  for (const container of containers) {
    if (!(container instanceof PDFDict) || !isFileSpecification(container)) continue
    const files = container.lookup(name("EF"), PDFDict)
    if (!files.values().some((file) => gone.has(file))) continue
    attachments.push(textOf(container.lookup(name("UF")) ?? container.lookup(name("F"))) ?? "without a name")
    gone.add(refs.get(container) ?? container)
  }
  removeReferences(context, gone)

  for (const { text, replace } of writtenTexts(containers))
    if (wordings.in(text).length > 0) replace(wordings.without(text))
  const font = fields.length > 0 ? await document.embedFont(StandardFonts.Helvetica) : undefined
  for (const field of fields) if (font) field.defaultUpdateAppearances(font)
  return attachments
}

/** The fields whose values hold the words, and so will have to be drawn anew. */
function fieldsWith(document: PDFDocument, wordings: Wordings): PDFField[] {
  if (!document.catalog.has(name("AcroForm"))) return []
  const fields = document.getForm().getFields()
  return fields.filter(({ acroField }) => wordings.in(textOf(acroField.V()) ?? "").length > 0)
}

/** The streams that pages are drawn from. */
export function pageContents(containers: readonly (PDFDict | PDFArray)[]): Set<PDFObject> {
  const contents = new Set<PDFObject>()
  for (const container of containers) {
    if (!(container instanceof PDFDict) || container.get(name("Type")) !== name("Page")) continue
    const content = container.lookup(PDFName.Contents)
    if (content instanceof PDFArray) for (let at = 0; at < content.size(); at++) contents.add(content.lookup(at)!)
    else if (content) contents.add(content)
  }
  return contents
}
