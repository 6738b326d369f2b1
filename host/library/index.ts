/**
 * The Library: the documents that the agent saves and the user imports, with their earlier contents (store.ts). Every
 * document, and every artifact of a chat, is shown by way of a private address (documentScheme.ts), where it runs on its
 * own and reaches nothing else; hidden pages draw, photograph and check them in the same way.
 */
import { mkdir, stat } from "node:fs/promises"
import { attemptAsync, messageOf } from "../../common/failure.ts"
import { isDocKind, type TextKind } from "../../common/fileKinds.ts"
import { textOf } from "../../common/json.ts"
import type { CardPicture, CardPictureRequest } from "../../common/records/library.ts"
import type { DocumentCheck } from "../../common/records/tools.ts"
import type { Host } from "../host.ts"
import { sharedHostOf } from "../instances/sharedHost.ts"
import { newPdfThread } from "../pdf/thread.ts"
import { shippedFile } from "../shippedFile.ts"
import { WorkerThread } from "../worker.ts"
import { captureArtifact } from "./captureArtifact.ts"
import { runDocSmoke } from "./check/docSmoke.ts"
import { fullDocCheck } from "./check/fullDocCheck.ts"
import { contentBytes, readContent } from "./documentContent.ts"
import { documentScheme } from "./documentScheme.ts"
import type { DocumentTasks } from "./documentWorker.ts"
import { createLibraryThumbs, type LibraryThumbs } from "./libraryThumbs.ts"
import { mediaScheme } from "./mediaScheme.ts"
import { createMemoryDocuments, isDocumentKey } from "./memoryDocuments.ts"
import { createPdfPages } from "./pdfPages.ts"
import { MAX_CODE_CHARS, reactPage } from "./reactPage.ts"
import { createSavedFiles, type SavedFiles } from "./savedFiles.ts"
import { createLibraryStore, type LibraryStore } from "./store.ts"
import { registerTemplates } from "./templates.ts"
import { toBin } from "./toBin.ts"
import { exportDocument, exportName, importDocuments } from "./transfer.ts"
import { registerVideos, type Videos } from "./video/index.ts"

export interface Library {
  readonly store: LibraryStore
  readonly savedFiles: SavedFiles
  readonly videos: Videos
  /** Reads a saved document and, when it is HTML, tries it out. Never rejects. */
  check(text: string, kind: TextKind): Promise<DocumentCheck>
}

let library: Library | null = null

/** For other areas of the host, at any time after the registration. */
export function getLibrary(): Library {
  if (!library) throw new Error("The Library is not registered yet.")
  return library
}

export function register(host: Host): void {
  const { schemes, hidden, dialogs, system } = host.shell
  const store = createLibraryStore(host.dataFile("library"), () => sharedHostOf(host).push("onLibraryChanged"))
  const savedFiles = createSavedFiles(host.dataFile("library-saved-files"))
  const libThumbs = createLibraryThumbs(hidden, host.dataFile("library-thumbs"))
  const memDocs = createMemoryDocuments()
  const newThread = () => new WorkerThread<DocumentTasks>(shippedFile("documentWorker.js"))
  const thread = newThread()
  // A check may take long, and no document waits for it.
  const checkThread = newThread()
  const videos = registerVideos(host, store)
  library = {
    store,
    savedFiles,
    videos,
    check: (text, kind) =>
      fullDocCheck(
        {
          checkText: (...args) => checkThread.call("checkText", args),
          run: (html) => runDocSmoke(html, hidden, memDocs),
        },
        text,
        kind,
      ),
  }

  schemes.declare([
    { scheme: "pmr-doc", standard: true },
    { scheme: "pmr-media", standard: true, stream: true, fetch: true },
  ])
  host.onReady(() => {
    schemes.handle("pmr-doc", documentScheme({ store, memDocs, pdfPages: createPdfPages(newPdfThread()), thread }))
    schemes.handle("pmr-media", mediaScheme(store, libThumbs))
    host.onQuit(store.watch())
  })

  registerDocuments(host, store, libThumbs)
  host.handle("library.delete", async (id) => {
    await store.delete(id, (file, entry) => toBin(file, exportName(entry), host.shell.paths.home()))
    await Promise.all([libThumbs.remove(id), savedFiles.drop(id), videos.projects.deleteProject(id)])
    return true
  })
  registerTemplates(host)
  host.handle("library.import", () => importDocuments(store, dialogs))
  host.handle("library.export", (id) => exportDocument(store, dialogs, id))
  host.handle("library.openExternal", async (id) => {
    const file = store.fileOf(store.find(id))
    return file !== null && system.path(file)
  })

  host.handle("docHost.put", memDocs.put)
  host.handle("docHost.putReact", async (key, code, data) => {
    if (!isDocumentKey(key) || typeof code !== "string" || code.length > MAX_CODE_CHARS) return false
    const page = await reactPage(code, data).catch(() => null)
    return page !== null && memDocs.put(key, page)
  })
  host.handle("captureArtifact", (options) => captureArtifact(hidden, memDocs, options ?? {}))
}

function registerDocuments(host: Host, store: LibraryStore, libThumbs: LibraryThumbs): void {
  host.handle("library.list", store.list)
  host.handle("library.path", async () => {
    await mkdir(store.folder, { recursive: true })
    return store.folder
  })
  host.handle("library.read", async (id) => {
    const entry = store.find(id)
    const file = store.fileOf(entry)
    return entry && file ? readContent(entry.kind, file).catch(() => null) : null
  })
  host.handle("library.save", async (meta, content) => {
    const existing = meta.id ? store.find(meta.id) : undefined
    const kind = existing?.kind ?? (isDocKind(meta.kind) ? meta.kind : "html")
    return store.saveDocumentToLibrary({ ...meta, kind, content: contentBytes(kind, content) })
  })
  host.handle("library.versions", store.versions)
  host.stream("library.duringAnswer", async ({ id }, { signal, send }) => {
    await store.duringAnswer(textOf(id), signal)
    send({ type: "done" })
  })
  host.handle("library.restoreVersion", (id, version) =>
    attemptAsync(async () => ({ bytes: await store.restoreVersion(id, version) })),
  )
  host.handle("library.thumb", (wanted) => cardPicture(store, libThumbs, wanted))
}

async function cardPicture(
  store: LibraryStore,
  libThumbs: LibraryThumbs,
  wanted: CardPictureRequest,
): Promise<CardPicture> {
  const order = await pictureOrder(store, wanted).catch((error) => ({ error: messageOf(error) }))
  if ("error" in order) return { ok: false, error: order.error }
  const picture = await libThumbs.ensure({ ...order, force: wanted.force === true, stored: wanted.stored === true })
  if (!picture.ok) return picture
  return { ok: true, url: `pmr-media://thumb/${encodeURIComponent(order.key)}?v=${picture.stamp}` }
}

async function pictureOrder(store: LibraryStore, wanted: CardPictureRequest) {
  if ("memKey" in wanted) {
    const { memKey, stamp } = wanted
    return { key: memKey, stamp, url: `pmr-doc://mem/${encodeURIComponent(memKey)}` }
  }
  if (!("id" in wanted)) throw new Error("Nothing to render.")
  const { id } = wanted
  const entry = store.find(id)
  const file = store.fileOf(entry)
  const found = file && (await stat(file).catch(() => null))
  if (!entry || !found) throw new Error("Document not found.")
  if (entry.kind === "video") throw new Error("Videos have no document thumbnail.")
  const stamp = Math.round(found.mtimeMs).toString(36) + found.size.toString(36)
  return { key: id, stamp, url: `pmr-doc://library/${encodeURIComponent(id)}` }
}
