import { nanoid } from "nanoid"
import { messageOf } from "../../../common/failure.ts"
import { fitsKind } from "../../../common/fileKinds.ts"
import type { HostResult } from "../../../common/records/account.ts"
import type { CloudDocumentInput, CollabDocument } from "../../../common/records/cloudDocuments.ts"
import type { LibraryEntry } from "../../../common/records/library.ts"
import { callServer, hasServerApi } from "../../account/callServer.ts"
import { trackEvent } from "../../account/usageEvents.ts"
import { getBridge } from "../../bridge.ts"
import { changeChat, withFields } from "../changes.ts"
import { setCloudMark } from "../cloud/cloudMarks.ts"
import { addMirror, cloudCopies, exchangeMirror, isOfOthers, mirrorCopy, mirrorOf } from "../cloud/cloudMirrors.ts"
import { pullDocuments } from "../cloud/cloudPull.ts"
import { inCloudTurn, noteExchanged } from "../cloud/exchangeText.ts"
import { loadCloudNotes } from "../cloud/noteDocuments.ts"
import { quietly } from "../quietly.ts"
import type { GetState, Slice } from "../slice.ts"

export interface CloudDocumentActions {
  loadCloudDocs: () => Promise<void>
  removeCloudDoc: (docId: string) => Promise<void>
  createCloudDocument: (title: string, format?: string, content?: string) => Promise<HostResult<{ id: string }>>
  ensureCloudDocChat: (docId: string, title: string) => string
  /** The Library document that mirrors it here. Fails with the reason. */
  ensureCloudMirror: (document: CollabDocument) => Promise<string>
  /** Makes its cloud copy, or brings the one that it has up to date. */
  uploadLibraryDocToCloud: (docId: string) => Promise<HostResult>
  /** Answers how many documents and notes were written here. */
  pullCloudChanges: () => Promise<number>
}

export const cloudDocumentActions: Slice<CloudDocumentActions> = (set, get) => ({
  async loadCloudDocs() {
    if (!hasServerApi()) return
    const answer = await quietly(callServer("listCloudDocs"))
    const cloudDocs = answer?.documents ?? get().cloudDocs
    set({ cloudDocs, cloudNotes: await loadCloudNotes(get, cloudDocs) })
  },

  async removeCloudDoc(docId) {
    if (!hasServerApi()) return
    await quietly(callServer("deleteCloudDoc", docId))
    await get().loadCloudDocs()
  },

  async createCloudDocument(title, format = "markdown", content = "") {
    if (!hasServerApi()) return { ok: false, error: "Not signed in." }
    const trimmed = title.trim()
    if (!trimmed) return { ok: false, error: "A document needs a title." }
    const made = await publish({
      kind: "library",
      local_id: `web_${nanoid(12)}`,
      title: trimmed,
      content,
      doc_kind: format,
    })
    if (!made.ok) return made
    await get().loadCloudDocs()
    get().logEvent("cloud_doc_created", `Created cloud document "${trimmed}"`)
    return made
  },

  ensureCloudDocChat(docId, title) {
    const known = Object.values(get().chats).find((chat) => chat.cloudDocId === docId && !chat.archived)
    if (known) return known.id
    const chatId = get().createChat(undefined, { title })
    set((state) => changeChat(state, chatId, { cloudDocId: docId, titleSetByUser: true }))
    return chatId
  },

  async ensureCloudMirror(document) {
    const known = () => mirrorOf(document, get().ui.cloudMirrors, get().library)
    const note = (mirrorId: string) => {
      const { cloudMirrors, mirrorOnlyDocIds } = get().ui
      if (cloudMirrors[document.id] === mirrorId) return mirrorId
      // Another account at this computer may have published it from here.
      const isHidden = document.my_role !== "owner" && document.local_id !== mirrorId
      get().patchUI({
        cloudMirrors: { ...cloudMirrors, [document.id]: mirrorId },
        mirrorOnlyDocIds: isHidden ? [...mirrorOnlyDocIds, mirrorId] : mirrorOnlyDocIds,
      })
      return mirrorId
    }
    const mirrorId = known()
    if (mirrorId) return note(mirrorId)
    return inCloudTurn(async () => {
      const pulledMeanwhile = known()
      if (pulledMeanwhile) return note(pulledMeanwhile)
      const whole = await callServer("collabGetDoc", document.id)
      const saved = await addMirror(get, { ...document, content: whole?.content ?? "" })
      await get().loadLibrary()
      return note(saved)
    })
  },

  async uploadLibraryDocToCloud(docId) {
    if (!hasServerApi()) return { ok: false, error: "Not running in the desktop app." }
    const entry = get().library.find(({ id }) => id === docId)
    if (!entry) return { ok: false, error: "Document not found." }
    if (entry.kind === "video") {
      const error = "Videos can’t be shared through the cloud Library yet — use the download button to get the .mp4."
      return { ok: false, error }
    }
    if (isOfOthers(docId, get().ui)) {
      const error = `“${entry.title}” is in the cloud already. It belongs to somebody else, who shares it.`
      return { ok: false, error }
    }
    try {
      await inCloudTurn(() => upload(get, entry))
    } catch (error) {
      return { ok: false, error: messageOf(error) }
    }
    await get().loadCloudDocs()
    trackEvent("document_save", "upload")
    return { ok: true }
  },

  async pullCloudChanges() {
    const accountId = get().account?.id
    if (!hasServerApi() || !accountId) return 0
    return inCloudTurn(async () => {
      const pulled = await quietly(pullDocuments(get, accountId))
      if (!pulled) return 0
      setCloudMark(accountId, pulled.mark)
      set(({ ui }) => ({ ui: withFields(ui, { cloudMirrors: withFields(ui.cloudMirrors, pulled.mirrors) }) }))
      await get().saveLayout()
      if (pulled.written > 0) await Promise.all([get().loadLibrary(), get().loadMemory(), get().loadCloudDocs()])
      return pulled.written
    })
  },
})

async function upload(get: GetState, entry: LibraryEntry): Promise<void> {
  const content = await quietly(getBridge()?.library?.read?.(entry.id))
  // An unread document would replace its good copy on the server by nothing.
  if (typeof content !== "string" || !fitsKind(entry.kind, content)) throw new Error("The document could not be read.")
  const { documents } = await callServer("listCloudDocs")
  const known = cloudCopies(documents, get().ui.cloudMirrors).get(entry.id)
  if (known) {
    const whole = await callServer("collabGetDoc", known.id)
    await exchangeMirror(get, whole, entry, { publishes: true })
    return
  }
  const stored = await callServer("upsertCloudDoc", {
    kind: "library",
    local_id: entry.id,
    title: entry.title,
    content,
    doc_kind: entry.kind,
    description: entry.description,
    meta_json: JSON.stringify({ bytes: entry.bytes ?? null }),
  } satisfies CloudDocumentInput)
  await noteExchanged(mirrorCopy(get, stored, entry), content)
}

async function publish(document: CloudDocumentInput): Promise<HostResult<{ id: string }>> {
  try {
    const stored = await callServer("upsertCloudDoc", document)
    return { ok: true, id: stored.id }
  } catch (error) {
    return { ok: false, error: messageOf(error) }
  }
}
