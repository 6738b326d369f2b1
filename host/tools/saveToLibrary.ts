import { basename, extname } from "node:path"
import { messageOf } from "../../common/failure.ts"
import { isTextKind } from "../../common/fileKinds.ts"
import { isSameName } from "../../common/findNamed.ts"
import type { DocKind, LibraryEntry } from "../../common/records/library.ts"
import type { DocumentCheck } from "../../common/records/tools.ts"
import { textForUtf8 } from "../files/textFile.ts"
import type { WorkingFolder } from "../files/workingFolder.ts"
import { getLibrary } from "../library/index.ts"
import { versionOf } from "../library/savedFiles.ts"
import { officeThread } from "../office/thread.ts"
import { newPdfThread } from "../pdf/thread.ts"
import { isAgentText } from "./agentTexts.ts"
import { withKeysIn } from "./ownKeys.ts"
import { textThread } from "./textThread.ts"
import type { ToolContext } from "./tool.ts"

const pdfThread = newPdfThread()

interface SaveArguments {
  readonly path: string
  readonly title?: string
  readonly description?: string
  readonly id?: string
  /** The version of the document that the caller has read, where it is not what the file was last saved as. */
  readonly made_from?: string
}

interface Saved {
  readonly entry: LibraryEntry
  readonly check: DocumentCheck
  readonly note?: string
}

const CHANGED = "The document in the Library has changed since this file was saved there."

/** Saves a file as a document. What others have written into that document since the last time stays there. */
export async function saveToLibrary(
  { path, title, description, id, made_from }: SaveArguments,
  kind: DocKind,
  { folder, meta: { chatId }, secrets, stop }: ToolContext,
): Promise<Saved> {
  const { store, savedFiles, check } = getLibrary()
  const place = folder.path(path)
  // Agents also save a document that they have changed in the Library itself.
  const isItself = (entry: LibraryEntry) => place === store.fileOf(entry) && (!title || isSameName(title, entry.title))
  const existing = id ? store.find(id) : store.list().find(isItself)
  if (existing && existing.kind !== kind) {
    throw new Error(`The document "${id}" is a ${existing.kind} document. Save this file as a new one.`)
  }
  const document = {
    id: existing?.id,
    kind,
    title: title ?? (existing ? undefined : basename(path, extname(path))),
    description,
    sourceChatId: chatId,
    stop,
  }
  // Nobody edits a film in the Library.
  if (kind === "video") {
    const entry = await folder.withFile(path, (srcPath) => store.saveDocumentToLibrary({ ...document, srcPath }))
    return { entry, check: { complete: true } }
  }

  const bytes = await folder.readFile(path)
  const text = isTextKind(kind) ? textForUtf8(bytes) : undefined
  const content = text ?? bytes
  const version = versionOf(content)
  const last = existing && (await savedFiles.find(existing.id, place, chatId))
  let saved = text
  let note = ""

  async function contentOver(now: Buffer): Promise<string | Uint8Array> {
    const found = versionOf(now)
    if (!existing || place === store.fileOf(existing)) return content
    if ([version, last?.version].includes(found)) return content
    if (made_from === found) {
      // Who read it was shown references in place of saved keys.
      saved = text && withKeysIn(textForUtf8(now), text, secrets()).meant
      return saved ?? content
    }
    const changes = last ? await textThread.call("shownChanges", [last.text, await wordsOf(now, kind)]) : ""
    const merged =
      last && text !== undefined
        ? await textThread.call("mergeClearly", [last.text, textForUtf8(now), text])
        : undefined
    if (merged === undefined) {
      const reason = last ? CHANGED : `The document "${existing.title}" was not made from this file.`
      const advice = `Read ${store.fileOf(existing)}, bring what is new there into your file, then save it again with made_from "${found}".`
      throw new Error(`Nothing was saved. ${reason} ${advice}${changes && `\n${changes}`}`)
    }
    saved = merged
    if (merged === text) return merged
    note = `${CHANGED} What is new there was kept, and your file lacks it. To take it out, save it again with made_from "${versionOf(merged)}".\n${changes}`
    return merged
  }

  const isOwn = text === undefined || isAgentText(bytes) || (existing && place === store.fileOf(existing))
  const entry = await store.saveDocumentToLibrary({
    ...document,
    content,
    contentOver,
    ...(!isOwn && { isImported: true }),
  })
  await savedFiles.note(entry.id, { path: place, chatId, version, text: text ?? (await wordsOf(bytes, kind)) })
  return {
    entry,
    check: isTextKind(kind) ? await check(saved ?? "", kind) : await checkFile(kind, path, folder),
    ...(note && { note }),
  }
}

/** "" when there are none to be had. */
async function wordsOf(content: Buffer, kind: DocKind): Promise<string> {
  if (kind === "pdf") return ""
  return kind === "docx" ? officeThread.call("extractText", [content]).catch(() => "") : textForUtf8(content)
}

async function checkFile(kind: DocKind, path: string, folder: WorkingFolder): Promise<DocumentCheck> {
  await using file = await folder.openFile(path)
  if (kind === "pdf") return await pdfThread.call("verifyPdf", [file.fd])
  return await officeThread.call("inspectDocx", [file.fd]).catch((error) => ({
    complete: false,
    warnings: [`the file could not be opened as a Word document: ${messageOf(error)}`],
  }))
}
