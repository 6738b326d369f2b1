import { PDFName, type PDFPage, PDFPageLeaf, PDFPageTree } from "@cantoo/pdf-lib"
import { readWhole } from "../../files/readWhole.ts"
import { isUnexpected, openPdf, reasonOf, savePdf } from "../document.ts"
import { leftOutOf } from "../redact/blackBoxes.ts"
import { coverAnnotations } from "../redact/coverAnnotations.ts"
import { forgetPages } from "../redact/forgetPages.ts"
import { forgetWordings } from "../redact/forgetWordings.ts"
import { flattenPagesToImages } from "../redact/pictures.ts"
import type { EditedFacts } from "../redact/verify.ts"
import { Wordings } from "../redact/wordings.ts"
import { findOnPage } from "../text/findOnPage.ts"
import { metrics } from "../text/helvetica.ts"
import { findOverPageEnd } from "../text/overPageEnd.ts"
import { type ReadManyPages, TextSource } from "../text/textSource.ts"
import { forgetBookmarks } from "./bookmarks.ts"
import { flattenForm, setField } from "./fields.ts"
import { isDrawnAnew, refuseHiddenForm } from "./hiddenForm.ts"
import { refuseLosses } from "./keptPages.ts"
import { highlight, note, strikeout, strikethrough, underline } from "./markup.ts"
import { listed, type Operation, type PdfEditOp } from "./operation.ts"
import { deletePages, insertPdf, reorderPages, rotatePages } from "./pageSet.ts"
import { ANSWERS, type OtherFile, PdfEditing } from "./pdfEditing.ts"
import { redact } from "./redact.ts"
import { Refusal } from "./refusal.ts"
import { drawReplacements, replaceText } from "./replaceText.ts"
import { appendChanges, canBeAdded, signaturesIn } from "./signatures.ts"
import { drawStaleFields } from "./staleFields.ts"
import { text } from "./texts.ts"

const operations: Readonly<Record<string, Operation>> = {
  highlight,
  underline,
  strikeout,
  note,
  text,
  replace_text: replaceText,
  redact,
  delete_pages: deletePages,
  rotate_pages: rotatePages,
  reorder_pages: reorderPages,
  insert_pdf: insertPdf,
  set_field: setField,
  flatten_form: flattenForm,
}
const aliases: Readonly<Record<string, Operation>> = {
  strikethrough,
  comment: note,
  stamp: text,
  replace: replaceText,
  merge: insertPdf,
}

const MAX_EDITS = 200
const MAX_AUTHOR = 120

export interface PdfEditOptions {
  readonly author?: string | undefined
  /** The files of `insert_pdf`, by their paths. */
  readonly others?: ReadonlyMap<string, OtherFile>
}

export interface PdfEditResult {
  /** A line for each operation. */
  readonly applied: readonly string[]
  readonly notes: readonly string[]
  /** The new file. */
  readonly document: Uint8Array
  /** What to verify once it is written. */
  readonly facts: EditedFacts
  /** The file is signed, and the new one no longer would be. */
  readonly losesSignature: boolean
}

/** Does all operations in their order, or throws the first failure and has changed nothing. */
export async function editPdf(
  file: number,
  name: string,
  edits: readonly PdfEditOp[],
  options: PdfEditOptions = {},
  readMany?: ReadManyPages,
): Promise<PdfEditResult> {
  if (!Array.isArray(edits) || edits.length === 0) throw new Error("`edits` must be a non-empty array of operations.")
  if (edits.length > MAX_EDITS) throw new Error(`That is more than ${MAX_EDITS} edits in one call.`)
  const bytes = readWhole(file)
  const document = await openPdf(bytes, name)
  const signatures = signaturesIn(document, bytes)
  const source = new TextSource(file, readMany)
  const pages = document.getPages().map((page, index) => ({ page, source, number: index + 1 }))
  const editing = new PdfEditing({
    document,
    pages,
    measure: await metrics(),
    author: (options.author || "Pelmora").slice(0, MAX_AUTHOR),
    others: options.others ?? new Map(),
  })
  editing.opened.push(source)
  try {
    const applied: string[] = []
    for (const [index, edit] of edits.entries()) applied.push(await apply(editing, edit ?? {}, index))
    refuseUnreadAnswers(editing)
    await drawReplacements(editing)
    refuseMovedWords(editing)
    arrangePages(editing)
    const redactions = await carryOutRedactions(editing)
    const isSigned = signatures.length > 0
    const added = isSigned && canBeAdded(document, signatures, edits) ? await appendChanges(bytes, document) : undefined
    const saved = added ?? (await savePdf(document))
    await refuseLosses(editing, saved)
    return {
      applied,
      notes: editing.notes,
      document: saved,
      losesSignature: isSigned && !added,
      facts: {
        ...redactions,
        dividedStrings: await dividedWordings(editing),
        redactedStrings: editing.redactedWordings,
        replacedStrings: editing.replacedWordings,
        removedStrings: editing.removedWordings,
        wholeStrings: editing.wholeWordings,
        keptStrings: await keptWordings(editing),
        cutAnswers: [...editing.cutAnswers].filter(([, readable]) => readable < 1),
      },
    }
  } catch (error) {
    throw isUnexpected(error) ? new Error(`${name} can't be edited: ${reasonOf(error)}`, { cause: error }) : error
  } finally {
    for (const one of editing.opened) await one.close()
  }
}

/** Hidden words would stay visible where they are answers too, in a picture that no later call can search. */
function refuseUnreadAnswers({ isFlattened, redacted }: PdfEditing): void {
  if (isFlattened && redacted.size > 0)
    throw new Error(`Words can't be taken out in the same call that flattens the form.${ANSWERS}`)
}

/** Words that are drawn anew can stand in other places, which only the next call can see. */
function refuseMovedWords({ aimed, redrawn }: PdfEditing): void {
  for (const { page, find, slices } of aimed) {
    const isMoved = slices.some((slice) =>
      redrawn.some(
        ({ page: other, from, to }) =>
          other === page &&
          (slice.run < to.run || (slice.run === to.run && slice.from < to.at)) &&
          (slice.run > from.run || (slice.run === from.run && slice.to > from.at)),
      ),
    )
    if (isMoved)
      throw new Error(
        `"${find.slice(0, 60)}" stands in a line that this call changes, which moves it. Replace the text first, and mark or redact in a call of its own after that.`,
      )
  }
}

async function apply(editing: PdfEditing, edit: PdfEditOp, index: number): Promise<string> {
  const op = String(edit.op ?? "")
    .trim()
    .toLowerCase()
  const label = `edits[${index}] (${op || "no op"})`
  const operation = Object.hasOwn(operations, op)
    ? operations[op]
    : Object.hasOwn(aliases, op)
      ? aliases[op]
      : undefined
  try {
    if (isDrawnAnew(editing.document)) refuseHiddenForm(editing.document)
    if (operation) return await operation(editing, edit, label)
    throw new Refusal(
      `"${edit.op ?? ""}" is not something I can do to a PDF. Use one of: ${listed(Object.keys(operations))}.`,
    )
  } catch (error) {
    throw error instanceof Refusal ? new Error(`${label}: ${error.message}`) : error
  }
}

/** Puts the pages into the document in the order that the operations have left them in. */
function arrangePages({ document, pages }: PdfEditing): void {
  const before = document.getPages()
  if (before.length === pages.length && before.every((page, index) => page === pages[index]!.page)) return
  const { context, catalog } = document
  const gone = before.filter((page) => !pages.some((kept) => kept.page === page))
  forgetPages(document, gone)
  forgetBookmarks(document, gone)
  const tree = PDFPageTree.withContext(context)
  const ref = context.register(tree)
  for (const { page } of pages) {
    ownInherited(page)
    page.node.setParent(ref)
  }
  tree.set(PDFName.of("Kids"), context.obj(pages.map(({ page }) => page.ref)))
  tree.set(PDFName.of("Count"), context.obj(pages.length))
  catalog.set(PDFName.of("Pages"), ref)
  // Links to them lead nowhere now.
  for (const { ref } of gone) context.delete(ref)
}

/** What a page takes from the tree above it becomes its own, to go with it or to be found by every reader. */
function ownInherited({ node }: PDFPage): void {
  for (const key of PDFPageLeaf.InheritableEntries.map(PDFName.of)) {
    const value = node.getInheritableAttribute(key)
    if (value) node.set(key, value)
  }
}

async function carryOutRedactions(editing: PdfEditing): Promise<Partial<EditedFacts>> {
  const { document, notes, marked } = editing
  const redacted = [...editing.redacted.keys()].filter((page) => editing.pages.includes(page))
  const numbers = redacted.map((page) => editing.numberOf(page))
  const hidden = new Wordings([...editing.redactedWordings, ...editing.removedWordings])
  let seen: Partial<EditedFacts> = {}
  if (redacted.length > 0) {
    const both = redacted.filter((page) => marked.has(page)).map((page) => editing.numberOf(page))
    if (both.length > 0)
      notes.push(
        `${both.length === 1 ? "Page" : "Pages"} ${listed(both.sort(ascending))} carried both marks and a redaction. The marks are still visible — they are part of the flattened picture now — but they are no longer separate comments, so the annotation count below does not include them.`,
      )
    // In the picture nothing is left to viewers.
    if (document.catalog.has(PDFName.of("AcroForm"))) await drawStaleFields(document, editing.typefaces)
    for (const { page } of editing.pages) ownInherited(page)
    // Otherwise the tree would keep the drawings of the pages that become pictures.
    for (const { page } of editing.pages)
      page.node.Parent()?.ascend((node) => {
        node.delete(PDFName.Resources)
      })
    const pictures = new Set(redacted.map((page) => page.page))
    const drawn = await coverAnnotations(
      document,
      editing.pages.map((page) => page.page),
      pictures,
      hidden,
    )
    const layers = await editing.layersOf(redacted)
    seen = await flattenPagesToImages(
      document,
      redacted.map((page, index) => ({
        number: editing.numberOf(page),
        page: page.page,
        layer: layers[index]!,
        hidden: editing.redacted.get(page)!,
      })),
      drawn,
      editing.redactedWordings,
    )
  }
  if (editing.redacted.size > 0) {
    const attachments = await forgetWordings(document, hidden, editing.typefaces)
    if (attachments.length > 0)
      notes.push(
        `These attachments held the hidden words or could not be searched for them, and were removed: ${listed(attachments)}.`,
      )
  }
  return { ...seen, redactedPages: numbers }
}

/** Redacted words that are left where they run over the end of a page, of which one part can be in a picture now. */
async function dividedWordings(editing: PdfEditing): Promise<string[]> {
  const { pages, redacted, redactedWordings } = editing
  const left: string[] = []
  for (const [index, next] of pages.entries()) {
    const page = pages[index - 1]
    if (!page || !(redacted.has(page) || redacted.has(next))) continue
    const [layer, nextLayer] = await editing.layersOf([page, next])
    for (const wording of redactedWordings) {
      const divided = findOverPageEnd(layer!, nextLayer!, wording)
      const isLeft =
        divided?.beginning.some(leftOutOf(redacted.get(page) ?? [])) ||
        divided?.end.some(leftOutOf(redacted.get(next) ?? []))
      if (isLeft) left.push(wording)
    }
  }
  return left
}

/** Replaced words that stand elsewhere on a page that became a picture, where no search finds them any more. */
async function keptWordings(editing: PdfEditing): Promise<string[]> {
  const { removedHits } = editing
  const layers = await editing.layersOf(removedHits.map(({ page }) => page))
  const kept = removedHits.filter(({ page, find }, index) => {
    const replaced = removedHits.filter((hit) => hit.page === page && hit.find === find).length
    return findOnPage(layers[index]!, find).length > replaced
  })
  return kept.map(({ find }) => find)
}

const ascending = (a: number, b: number) => a - b
