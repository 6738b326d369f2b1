import { countOf } from "../../../common/countOf.ts"
import { parseJson, recordOf, textOf } from "../../../common/json.ts"
import { withUnixLineEnds } from "../../../common/lineEnds.ts"
import { foldedName, sanitizeNoteName } from "../../../common/notes/noteNames.ts"
import type { CollabDocument } from "../../../common/records/cloudDocuments.ts"
import type { CloudNote, CloudNotes } from "../../../common/records/memory.ts"
import { callServer } from "../../account/callServer.ts"
import { getBridge } from "../../bridge.ts"
import { quietly } from "../quietly.ts"
import type { GetState } from "../slice.ts"
import type { WorkspaceState } from "../workspaceState.ts"

// Which notes here belong to which cloud documents. A document belongs to a note once one was made from the other here, and
// a note to one document. Names and vaults of two computers may be the same by chance, so otherwise only an equal text tells
// that they belong together. In doubt both stay.

type DocumentId = Pick<CollabDocument, "id">

/** The note's own document. */
export function cloudNoteIn(
  documents: readonly CollabDocument[],
  notes: CloudNotes,
  name: string,
  vaultId: string | undefined,
): CollabDocument | undefined {
  return documents.find(({ id }) => isCalled(notes[id], name, vaultId))
}

/** For whoever is asked whether to delete a note: what becomes of its document. */
export function fateInCloud(
  { cloudDocs, cloudNotes }: Pick<WorkspaceState, "cloudDocs" | "cloudNotes">,
  name: string,
  vaultId: string | undefined,
): string {
  const document = cloudNoteIn(cloudDocs, cloudNotes, name, vaultId)
  if (!document) return ""
  const { share_count } = document
  if (!share_count) return " Its copy in the cloud goes with it."
  return ` Its copy in the cloud stays, since you have shared it with ${countOf(share_count, "person", "people")}. Automations go on reading it until you delete it in the Library.`
}

export const isCalled = (note: CloudNote | undefined, name: string, vaultId: string | undefined): boolean =>
  typeof note?.name === "string" && note.vaultId === vaultId && foldedName(note.name) === foldedName(name)

/**
 * The notes here that have documents. Those of an earlier version of this application, and those of a folder that was moved,
 * are known by the text that both had last.
 */
export async function loadCloudNotes(get: GetState, documents: readonly CollabDocument[]): Promise<CloudNotes> {
  const { exchangedTexts } = getBridge() ?? {}
  const notes = await notedNotes()
  const [firstVault] = get().memoryVaults
  for (const document of firstVault ? documents : []) {
    if (document.kind !== "memory" || isNoted(get, notes[document.id])) continue
    const said = noteSaidBy(document, firstVault?.id)
    const last =
      (await exchangedTexts?.get?.(keyOf(document))) ??
      (await exchangedTexts?.get?.(`memory/${said.vaultId}/${said.name.toLowerCase()}`))
    if (last?.cloudId !== document.id || !last.text.trim()) continue
    const place = await quietly(placeOf(said, last.text))
    if (!place?.isHere) continue
    await exchangedTexts?.put?.(keyOf(document), last)
    await noteDocument(document, { ...said, name: place.name, cloudName: said.name })
  }
  return notedNotes()
}

/** Not when its vault has another folder now. */
export const isNoted = (get: GetState, note: CloudNote | undefined): note is CloudNote =>
  note !== undefined && (note.name === null || get().memoryVaults.some(({ id }) => id === note.vaultId))

/** The note without a document that has the text, under the name or beside others of that name, or where one can be made. */
export async function placeOf({ vaultId, name }: NamedNote, text: string): Promise<{ name: string; isHere: boolean }> {
  for (let number = 0; ; number++) {
    const wanted = number === 0 ? name : withEnding(name, number === 1 ? " (cloud)" : ` (cloud ${number})`)
    const here = await noteHere({ vaultId, name: wanted })
    if (!here) return { name: wanted, isHere: false }
    const isSame = here.content.trim() === text.trim()
    if (isSame && !(await hasDocument(here.name, vaultId))) return { name: here.name, isHere: true }
  }
}

/** Documents that were deleted, and those of another account, hold no note. */
async function hasDocument(name: string, vaultId: string): Promise<boolean> {
  const notes = await notedNotes()
  if (!Object.values(notes).some((note) => isCalled(note, name, vaultId))) return false
  const { documents } = await callServer("listCloudDocs")
  return cloudNoteIn(documents, notes, name, vaultId) !== undefined
}

/** A name has a greatest length. */
function withEnding(name: string, ending: string): string {
  const letters = [...sanitizeNoteName(name)]
  while (!sanitizeNoteName(letters.join("") + ending).endsWith(ending)) letters.pop()
  return letters.join("") + ending
}

export const notedNotes = async (): Promise<CloudNotes> => (await getBridge()?.memory?.cloudNotes?.()) ?? {}

export const noteDocument = async ({ id }: DocumentId, note: CloudNote) => getBridge()?.memory?.setCloudNote?.(id, note)

export interface NamedNote {
  readonly vaultId: string
  readonly name: string
}

/** Earlier versions had the name in the local id, and the earliest of them only knew the first vault. */
export function noteSaidBy(document: CollabDocument, firstVaultId = ""): NamedNote {
  const meta = metaOf(document)
  const vaultId = textOf(meta.vault)
  const name = "name" in meta ? textOf(meta.name) : (!vaultId && document.local_id) || document.title
  return { vaultId: vaultId || firstVaultId, name }
}

export const metaOf = ({ meta_json }: CollabDocument) => recordOf(parseJson(meta_json ?? ""))

/** Whether the note has another text than it last had in common with its cloud document. */
export async function isNewerThanCloud(document: DocumentId, content: string): Promise<boolean> {
  const last = await quietly(getBridge()?.exchangedTexts?.get?.(keyOf(document)))
  return last?.cloudId === document.id && last.text.trim() !== withUnixLineEnds(content).trim()
}

export const keyOf = ({ id }: DocumentId): string => `memory/${id}`

const noteHere = async ({ name, vaultId }: CloudNote) => (name ? getBridge()?.memory?.read?.(name, vaultId) : null)

export const textHere = async (note: CloudNote) => (await noteHere(note))?.content ?? null
