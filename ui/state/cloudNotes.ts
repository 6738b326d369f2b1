import { nanoid } from "nanoid"
import { parseJson, recordOf, textOf } from "../../common/json.ts"
import type { CloudDocumentInput, CollabDocument } from "../../common/records/cloudDocuments.ts"
import type { MemoryNoteInput } from "../../common/records/memory.ts"
import { callServer } from "../account/callServer.ts"
import { getBridge } from "../bridge.ts"
import { exchangeText, forgetExchanged, type LocalCopy, noteExchanged } from "./exchangeText.ts"
import type { GetState } from "./slice.ts"
import type { WorkspaceState } from "./workspaceState.ts"

// Memory notes that the user has saved to the cloud, where workflows and other computers may go on with them.

export const cloudNoteKey = (name: string, vaultId: string | undefined): string =>
  `memory/${vaultId ?? ""}/${name.toLowerCase()}`

/** The note's own document: those of other vaults may have the same name. */
export function cloudNoteIn(
  documents: readonly CollabDocument[],
  { memoryVaults }: Pick<WorkspaceState, "memoryVaults">,
  name: string,
  vaultId: string | undefined,
): CollabDocument | undefined {
  const key = cloudNoteKey(name, vaultId)
  return documents.find((document) => {
    const note = noteOf(document, memoryVaults[0]?.id)
    return document.kind === "memory" && cloudNoteKey(note.name, note.vaultId) === key
  })
}

/**
 * The document says which note it is of, since a note may get a new name; that of a deleted one is of none. Earlier
 * versions had that in the local id alone, and the earliest of them only knew the first vault.
 */
function noteOf(document: CollabDocument, firstVaultId: string | undefined) {
  const meta = metaOf(document)
  const vaultId = textOf(meta.vault)
  const id = document.local_id || document.title
  const isWithVault = vaultId !== "" && id.startsWith(localIdOf("", vaultId))
  const nameInId = isWithVault ? id.slice(localIdOf("", vaultId).length) : id
  return { name: "name" in meta ? textOf(meta.name) : nameInId, vaultId: vaultId || firstVaultId }
}

const localIdOf = (name: string, vaultId: string): string => `${vaultId}/${name}`

/** That of a name may belong to a note which has another one now. */
function freeLocalId(documents: readonly CollabDocument[], name: string, vaultId: string): string {
  const id = localIdOf(name, vaultId)
  return documents.some(({ kind, local_id }) => kind === "memory" && local_id === id) ? `${id}/${nanoid()}` : id
}

/**
 * Writes a changed cloud note into the vault that it came from, and answers whether that was needed. Notes of a vault that
 * is not set up here stay away.
 */
export async function takeCloudNote(
  get: GetState,
  document: CollabDocument,
  vaultIds: readonly string[],
): Promise<boolean> {
  const { name, vaultId } = noteOf(document, vaultIds[0])
  if (!name || !vaultId || !vaultIds.includes(vaultId)) return false
  const content = document.content ?? ""
  const copy = noteCopy(get, document, name, vaultId)
  if ((await copy.read()) !== null) return (await exchangeText(copy, { text: () => content })) !== "unchanged"
  await copy.write(content, true, "")
  await noteExchanged(copy, content)
  return true
}

/** A note's document goes along with its new name, or stays by itself without the note: another may get the old name. */
export async function renameCloudNote(get: GetState, from: string, to: string | null, vaultId: string): Promise<void> {
  const { exchangedTexts } = getBridge() ?? {}
  const exchanged = await exchangedTexts?.get?.(cloudNoteKey(from, vaultId))
  if (exchanged && to) await exchangedTexts?.put?.(cloudNoteKey(to, vaultId), exchanged)
  await forgetExchanged(cloudNoteKey(from, vaultId))
  const { documents } = await callServer<{ documents: readonly CollabDocument[] }>("listCloudDocs")
  const known = cloudNoteIn(documents, get(), from, vaultId)
  if (!known) return
  const { content = "", doc_kind } = await callServer<CollabDocument>("collabGetDoc", known.id)
  await callServer("upsertCloudDoc", {
    kind: "memory",
    local_id: known.local_id ?? "",
    title: to ?? known.title,
    content,
    made_from: content,
    doc_kind,
    meta_json: JSON.stringify({ ...metaOf(known), vault: vaultId, name: to }),
  } satisfies CloudDocumentInput)
  await get().loadCloudDocs()
}

/** Saves a note to the cloud, with whatever has been written there since the last time. */
export async function uploadNote(get: GetState, asked: string, vaultId: string): Promise<void> {
  const read = async () => (await get().readMemoryNote(asked, vaultId)) ?? Promise.reject(new Error("Note not found."))
  const { name } = await read()
  const { documents } = await callServer<{ documents: readonly CollabDocument[] }>("listCloudDocs")
  const known = cloudNoteIn(documents, get(), name, vaultId)
  const whole = known && (await callServer<CollabDocument>("collabGetDoc", known.id))
  if (whole) {
    await exchangeText(noteCopy(get, whole, name, vaultId), { text: () => whole.content ?? "" })
  }
  const { content, type, scope, tags, pinned } = await read()
  const stored = await callServer<CollabDocument>("upsertCloudDoc", {
    kind: "memory",
    local_id: known?.local_id ?? freeLocalId(documents, name, vaultId),
    title: name,
    content,
    ...(whole && { made_from: whole.content ?? "" }),
    doc_kind: "markdown",
    description: get().memoryVaults.find(({ id }) => id === vaultId)?.name ?? "",
    meta_json: JSON.stringify({ type, scope, tags, pinned, vault: vaultId, name }),
  } satisfies CloudDocumentInput)
  await noteExchanged(noteCopy(get, stored, name, vaultId), content)
}

const metaOf = ({ meta_json }: CollabDocument) => recordOf(parseJson(meta_json ?? ""))

function noteCopy(get: GetState, document: CollabDocument, name: string, vaultId: string): LocalCopy {
  const { type, scope, tags, pinned } = metaOf(document)
  // The vault checks every field that it is given.
  const facts = { type, scope, tags, pinned } as Pick<MemoryNoteInput, "type" | "scope" | "tags" | "pinned">
  const read = async (noteName: string) => (await getBridge()?.memory?.read?.(noteName, vaultId))?.content ?? null
  async function save(note: MemoryNoteInput): Promise<void> {
    const saved = await getBridge()?.memory?.save?.({ ...note, vaultId })
    if (!saved?.ok) throw new Error(saved?.error || "Save failed.")
  }
  return {
    key: cloudNoteKey(name, vaultId),
    cloudId: document.id,
    facts: JSON.stringify(facts),
    isFile: false,
    isReadOnly: false,
    read: () => read(name),
    write: (content, withFacts) => save({ ...(withFacts && facts), name, content }),
    // Two notes of one name may have nothing to do with each other, and links here mean the one that is here.
    async keepBoth(local, cloud) {
      if (cloud.trim() === local.trim() || !cloud.trim()) return local
      let beside = `${name} (cloud)`
      for (let number = 2; (await read(beside)) !== null; number++) beside = `${name} (cloud ${number})`
      await save({ ...facts, pinned: false, name: beside, content: cloud, mustBeNew: true })
      await get().loadMemory()
      const text = `The note “${name}” differs here and in the cloud. The cloud’s text is kept as “${beside}”.`
      get().pushToast({ kind: "warn", text })
      return local
    },
  }
}
