import { nanoid } from "nanoid"
import { parseJson, recordOf, textOf } from "../../common/json.ts"
import { foldedName, sanitizeNoteName } from "../../common/notes/noteNames.ts"
import type { CloudDocumentInput, CollabDocument } from "../../common/records/cloudDocuments.ts"
import type { CloudNote, CloudNotes, MemoryNote, MemoryNoteInput } from "../../common/records/memory.ts"
import { callServer } from "../account/callServer.ts"
import { getBridge } from "../bridge.ts"
import { exchangeText, forgetExchanged, type LocalCopy, noteExchanged } from "./exchangeText.ts"
import { quietly } from "./quietly.ts"
import type { GetState } from "./slice.ts"

// Memory notes that the user has saved to the cloud, where workflows and other computers may go on with them. A document
// belongs to a note once one was made from the other here: names and vaults of two computers may be the same by chance.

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

const isCalled = (note: CloudNote | undefined, name: string, vaultId: string | undefined): boolean =>
  typeof note?.name === "string" && note.vaultId === vaultId && foldedName(note.name) === foldedName(name)

/**
 * The notes here that have documents. One that another program has renamed is known by the text that both had last, and so
 * is one that an earlier version of this application went by the name of.
 */
export async function loadCloudNotes(get: GetState, documents: readonly CollabDocument[]): Promise<CloudNotes> {
  const { memoryNotes, memoryVaults } = get()
  const { exchangedTexts } = getBridge() ?? {}
  const notes = await notedNotes()
  const isListed = (note: CloudNote) =>
    memoryNotes.some(({ name, vaultId }) => name === note.name && vaultId === note.vaultId)
  for (const document of documents.filter(({ kind }) => kind === "memory")) {
    const noted = notes[document.id]
    if (noted && (noted.name === null || isListed(noted) || (await textHere(noted)) !== null)) continue
    const said = noteSaidBy(document, memoryVaults[0]?.id)
    const { vaultId } = noted ?? said
    const last =
      (await exchangedTexts?.get?.(keyOf(document))) ??
      (await exchangedTexts?.get?.(`memory/${vaultId}/${said.name.toLowerCase()}`))
    if (last?.cloudId !== document.id || !last.text.trim()) continue
    const isFree = (name: string) => !Object.values(notes).some((note) => isCalled(note, name, vaultId))
    const others = memoryNotes.filter((note) => note.vaultId === vaultId && isFree(note.name))
    const name = await nameOfText(last.text.trim(), others, said)
    if (!name) continue
    await exchangedTexts?.put?.(keyOf(document), last)
    await noteDocument(document, { vaultId, name, ...(name === said.name && { cloudName: name }) })
  }
  return notedNotes()
}

/** A note with the document's name may have been changed since, but not beyond recognition. */
async function nameOfText(last: string, notes: readonly MemoryNote[], said: CloudNote): Promise<string | undefined> {
  const lines = last.split("\n").filter((line) => line.trim())
  for (const { name, vaultId = "", bytes } of notes) {
    const isNamesake = name === said.name
    if (!isNamesake && bytes !== last.length) continue
    const text = (await textHere({ name, vaultId }))?.trim() ?? ""
    if (text === last || (isNamesake && text.split("\n").some((line) => lines.includes(line)))) return name
  }
  return undefined
}

const notedNotes = async (): Promise<CloudNotes> => (await getBridge()?.memory?.cloudNotes?.()) ?? {}

const noteDocument = async ({ id }: DocumentId, note: CloudNote | null) => getBridge()?.memory?.setCloudNote?.(id, note)

/** Earlier versions had the name in the local id, and the earliest of them only knew the first vault. */
function noteSaidBy(document: CollabDocument, firstVaultId = "") {
  const meta = metaOf(document)
  const vaultId = textOf(meta.vault)
  const name = "name" in meta ? textOf(meta.name) : (!vaultId && document.local_id) || document.title
  return { vaultId: vaultId || firstVaultId, name, cloudName: name }
}

/** Writes changed cloud notes into the vaults here, and answers how many. Those of vaults that are not set up stay away. */
export async function takeCloudNotes(
  get: GetState,
  documents: readonly CollabDocument[],
  vaultIds: readonly string[],
): Promise<number> {
  // Another program may have renamed one just now.
  if (documents.length > 0) await get().loadMemory()
  const notes = await loadCloudNotes(get, [...get().cloudDocs, ...documents])
  const isNew = ({ id }: CollabDocument) => Number(!(id in notes))
  let written = 0
  // The latest comes first. A new note may have the name that another one has given up.
  for (const document of documents.toReversed().sort((a, b) => isNew(a) - isNew(b))) {
    if (await quietly(takeCloudNote(get, document, vaultIds))) written += 1
  }
  await quietly(tellNewNames(get))
  return written
}

async function takeCloudNote(get: GetState, document: CollabDocument, vaultIds: readonly string[]): Promise<boolean> {
  const notes = await notedNotes()
  const noted = notes[document.id]
  const said = noted ?? noteSaidBy(document, vaultIds[0])
  if (!said.name || !vaultIds.includes(said.vaultId)) return false
  const note = noted ?? { ...said, name: (await noteHere(said))?.name ?? sanitizeNoteName(said.name) }
  if (!noted) await noteDocument(document, note)
  const content = document.content ?? ""
  const copy = noteCopy(get, document, note)
  const isHere = (await copy.read()) !== null
  // Gone here, and deleted at another computer.
  if (!isHere && !noteSaidBy(document).name) return false
  if (!isHere) {
    await copy.write(content, true, "")
    await noteExchanged(copy, content)
    // Whichever note had the name before is gone: its document comes as a new one when it changes.
    for (const id of Object.keys(notes)) {
      if (id === document.id || !isCalled(notes[id], note.name ?? "", note.vaultId)) continue
      await noteDocument({ id }, null)
      await forgetExchanged(keyOf({ id }))
    }
  }
  const exchange = await exchangeText(copy, { text: () => content })
  return (await takeNewName(document)) || !isHere || exchange !== "unchanged"
}

/** A name that the note has got here stands, and so does its old one while the new one is another note's. */
async function takeNewName(document: CollabDocument): Promise<boolean> {
  const { name } = noteSaidBy(document)
  const note = (await notedNotes())[document.id]
  if (!name || !note?.name || note.cloudName === undefined || note.cloudName === name) return false
  const { vaultId, name: prevName } = note
  const saved = await getBridge()?.memory?.save?.({ vaultId, prevName, name, content: (await textHere(note)) ?? "" })
  if (!saved?.ok) return false
  await noteDocument(document, { vaultId, name: saved.meta.name, cloudName: name })
  return true
}

/** Gives documents the new names of their notes, also of those that were renamed without the server. */
export async function tellNewNames(get: GetState): Promise<void> {
  const notes = await notedNotes()
  const untold = get().cloudDocs.filter(({ id }) => notes[id] && notes[id].cloudName === undefined)
  for (const document of untold) await quietly(tellNewName(get, document, notes[document.id]!))
  if (untold.length > 0) await get().loadCloudDocs()
}

async function tellNewName(get: GetState, document: CollabDocument, note: CloudNote): Promise<void> {
  const whole = await callServer<CollabDocument>("collabGetDoc", document.id)
  const { content = "", doc_kind, title } = whole
  // What others have written there does not come back to the one who writes last.
  if (note.name) await quietly(exchangeText(noteCopy(get, whole, note), { text: () => content }))
  else await forgetExchanged(keyOf(document))
  await callServer("upsertCloudDoc", {
    kind: "memory",
    local_id: whole.local_id ?? "",
    title: note.name ?? title,
    content,
    made_from: content,
    doc_kind,
    meta_json: JSON.stringify({ ...metaOf(whole), vault: note.vaultId, name: note.name }),
  } satisfies CloudDocumentInput)
  // It may have got yet another one meanwhile.
  const isLatest = (await notedNotes())[document.id]?.name === note.name
  if (isLatest) await noteDocument(document, { ...note, cloudName: note.name ?? "" })
}

/** Saves a note to the cloud, with whatever has been written there since the last time. */
export async function uploadNote(get: GetState, asked: string, vaultId: string): Promise<void> {
  const read = async () => (await get().readMemoryNote(asked, vaultId)) ?? Promise.reject(new Error("Note not found."))
  const { name } = await read()
  const { documents } = await callServer<{ documents: readonly CollabDocument[] }>("listCloudDocs")
  const find = async () => cloudNoteIn(documents, await loadCloudNotes(get, documents), name, vaultId)
  const found = await find()
  const whole = found && (await callServer<CollabDocument>("collabGetDoc", found.id))
  if (whole) await exchangeText(noteCopy(get, whole, { name, vaultId }), { text: () => whole.content ?? "" })
  // One whose text had nothing in common with the note's has got a note of its own.
  const known = (await find())?.id === found?.id ? whole : undefined
  const cloudName = (known && noteSaidBy(known).name) || name
  const { content, type, scope, tags, pinned } = await read()
  const stored = await callServer<CollabDocument>("upsertCloudDoc", {
    kind: "memory",
    local_id: known?.local_id ?? nanoid(),
    title: cloudName,
    content,
    ...(known && { made_from: known.content ?? "" }),
    doc_kind: "markdown",
    description: get().memoryVaults.find(({ id }) => id === vaultId)?.name ?? "",
    meta_json: JSON.stringify({ type, scope, tags, pinned, vault: vaultId, name: cloudName }),
  } satisfies CloudDocumentInput)
  await noteExchanged(noteCopy(get, stored, { name, vaultId }), content)
  if (known) await takeNewName(stored)
  else await noteDocument(stored, { vaultId, name, cloudName })
}

const metaOf = ({ meta_json }: CollabDocument) => recordOf(parseJson(meta_json ?? ""))

const keyOf = ({ id }: DocumentId): string => `memory/${id}`

const noteHere = async ({ name, vaultId }: CloudNote) => (name ? getBridge()?.memory?.read?.(name, vaultId) : null)

const textHere = async (note: CloudNote) => (await noteHere(note))?.content ?? null

function noteCopy(get: GetState, document: CollabDocument, note: CloudNote): LocalCopy {
  const { vaultId } = note
  const name = note.name ?? ""
  const { type, scope, tags, pinned } = metaOf(document)
  // The vault checks every field that it is given.
  const facts = { type, scope, tags, pinned } as Pick<MemoryNoteInput, "type" | "scope" | "tags" | "pinned">
  async function save(input: MemoryNoteInput): Promise<void> {
    const saved = await getBridge()?.memory?.save?.({ ...input, vaultId })
    if (!saved?.ok) throw new Error(saved?.error || "Save failed.")
  }
  return {
    key: keyOf(document),
    cloudId: document.id,
    facts: JSON.stringify(facts),
    isFile: false,
    isReadOnly: false,
    read: () => textHere(note),
    write: (content, withFacts) => save({ ...(withFacts && facts), name, content }),
    // Two notes of one name may have nothing to do with each other, and links here mean the one that is here.
    async keepBoth(local, cloud) {
      if (cloud.trim() === local.trim() || !cloud.trim()) return local
      const isTaken = async (other: string) => {
        const text = await textHere({ vaultId, name: other })
        return text !== null && text.trim() !== cloud.trim()
      }
      let beside = `${name} (cloud)`
      for (let number = 2; await isTaken(beside); number++) beside = `${name} (cloud ${number})`
      await save({ ...facts, pinned: false, name: beside, content: cloud })
      await noteDocument(document, { vaultId, name: beside, cloudName: noteSaidBy(document).name })
      await get().loadMemory()
      const text = `The note “${name}” differs here and in the cloud. The cloud’s text is kept as “${beside}”.`
      get().pushToast({ kind: "warn", text })
      return local
    },
  }
}
