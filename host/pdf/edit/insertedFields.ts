import {
  PDFArray,
  PDFDict,
  type PDFDocument,
  PDFHexString,
  PDFName,
  type PDFObjectCopier,
  PDFRef,
} from "@cantoo/pdf-lib"
import { textOf } from "../redact/writtenTexts.ts"
import { drawStaleFields } from "./staleFields.ts"
import { Typefaces } from "./typefaces.ts"

const name = PDFName.of
const FORM = name("AcroForm")

/** Gets the form of a document ready for its pages to be copied: what its answers look like goes with them. */
export async function prepareFields(other: PDFDocument): Promise<void> {
  if (!other.catalog.has(FORM)) return
  await drawStaleFields(other, new Typefaces(other))
  await other.flush()
}

/**
 * Adds the fields of copied pages to the document's form. Those of one name would share their answer, so where names are
 * taken, all the new fields get the title in front of their own.
 */
export async function addFields(
  document: PDFDocument,
  other: PDFDocument,
  copier: PDFObjectCopier,
  title: string,
  typefaces: Typefaces,
): Promise<void> {
  const otherForm = other.catalog.lookup(FORM)
  const fields = otherForm instanceof PDFDict ? otherForm.lookup(name("Fields")) : undefined
  if (!(otherForm instanceof PDFDict && fields instanceof PDFArray) || fields.size() === 0) return
  const { context } = document
  const hasForm = document.catalog.has(FORM)
  const form = document.getForm().acroForm
  // Two forms call their typefaces alike, so no viewer may have to write the answers anew.
  if (hasForm) await drawStaleFields(document, typefaces)
  const taken = new Set(form.getFields().map(([field]) => field.getPartialName()))
  const added = fields
    .asArray()
    .map((field) => copier.copy(field))
    .filter((ref) => ref instanceof PDFRef)
  const dicts = added.map((ref) => context.lookup(ref)).filter((field) => field instanceof PDFDict)
  for (const key of ["DA", "Q"].map(name)) {
    const usual = otherForm.get(key)
    if (usual) for (const field of dicts) if (!field.has(key)) field.set(key, copier.copy(usual))
  }
  shareFonts(form.dict, copier.copy(otherForm.lookup(name("DR")) ?? context.obj({})))
  if (!dicts.some((field) => taken.has(textOf(field.lookup(name("T")))))) {
    for (const ref of added) form.addField(ref)
    return
  }
  let group = title.replaceAll(".", " ")
  for (let count = 2; taken.has(group); count++) group = `${title.replaceAll(".", " ")} ${count}`
  const parent = context.register(context.obj({ T: PDFHexString.fromText(group), Kids: added }))
  for (const field of dicts) field.set(name("Parent"), parent)
  form.addField(parent)
}

/** Those that the form does not have yet. */
function shareFonts(form: PDFDict, resources: unknown): void {
  const fonts = resources instanceof PDFDict ? resources.lookup(name("Font")) : undefined
  if (!(fonts instanceof PDFDict)) return
  const own = dictIn(dictIn(form, "DR"), "Font")
  for (const [key, font] of fonts.entries()) if (!own.has(key)) own.set(key, font)
}

function dictIn(dict: PDFDict, key: string): PDFDict {
  const found = dict.lookup(name(key))
  if (found instanceof PDFDict) return found
  const made = dict.context.obj({})
  dict.set(name(key), made)
  return made
}
