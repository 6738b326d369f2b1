import type { CollabDocument } from "../../../common/records/cloudDocuments.ts"
import type { LibraryEntry } from "../../../common/records/library.ts"
import { callServer } from "../../account/callServer.ts"
import { getBridge } from "../../bridge.ts"
import { quietly } from "../quietly.ts"
import type { GetState } from "../slice.ts"
import { cloudMarkOf } from "./cloudMarks.ts"
import { addMirror, exchangeMirror, liveDocuments, mirrorOf } from "./cloudMirrors.ts"
import { takeCloudNotes } from "./cloudNotes.ts"

interface Pulled {
  readonly written: number
  readonly mark: string
  /** Cloud documents that now have a Library document here. */
  readonly mirrors: Readonly<Record<string, string>>
}

/** Brings what changed on the server since the last pull into the Library and the memory of this computer. */
export async function pullDocuments(get: GetState, accountId: string): Promise<Pulled> {
  // Without the list every document would look new and be made a second time.
  const library = await getBridge()?.library?.list?.()
  const vaultIds = (await getBridge()?.memory?.vaults?.())?.map(({ id }) => id) ?? []
  const changes = await callServer("cloudChanges", cloudMarkOf(accountId))
  const mirrors: Record<string, string> = {}

  async function takeDocument(document: CollabDocument, entries: readonly LibraryEntry[]): Promise<boolean> {
    const mirrorId = mirrorOf(document, get().ui.cloudMirrors, entries)
    const mirror = entries.find(({ id }) => id === mirrorId)
    mirrors[document.id] = mirror?.id ?? (await addMirror(get, document))
    return !mirror || (await exchangeMirror(get, document, mirror, { publishes: false })) !== "unchanged"
  }

  const documents = changes.documents ?? []
  const notes = documents.filter(({ kind }) => kind === "memory")
  let written = await takeCloudNotes(get, notes, vaultIds)
  for (const document of documents) {
    const { id, kind, local_id } = document
    if (kind !== "library" || !local_id || !library || liveDocuments.has(id)) continue
    if (await quietly(takeDocument(document, library))) written += 1
  }
  return { written, mark: changes.server_time, mirrors }
}
