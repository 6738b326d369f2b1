import { nanoid } from "nanoid"
import type { CloudDocumentInput, CollabDocument } from "../../../common/records/cloudDocuments.ts"
import type { CloudNote, MemoryNote, MemoryNoteInput } from "../../../common/records/memory.ts"
import { callServer } from "../../account/callServer.ts"
import { getBridge } from "../../bridge.ts"
import { quietly } from "../quietly.ts"
import type { GetState } from "../slice.ts"
import { exchangeText, forgetExchanged, type LocalCopy, noteExchanged } from "./exchangeText.ts"
import {
  cloudNoteIn,
  isCalled,
  isNoted,
  keyOf,
  loadCloudNotes,
  metaOf,
  type NamedNote,
  noteDocument,
  notedNotes,
  noteSaidBy,
  placeOf,
  textHere,
} from "./noteDocuments.ts"

// Memory notes that the user has saved to the cloud, where workflows and other computers may go on with them.

/** Writes changed cloud notes into the vaults here, and answers how many. Those of vaults that are not set up stay away. */
export async function takeCloudNotes(
  get: GetState,
  documents: readonly CollabDocument[],
  vaultIds: readonly string[],
): Promise<number> {
  // Another program may have renamed or deleted one just now.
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
  const { content = "" } = document
  const note = (await notedNotes())[document.id]
  const said = noteSaidBy(document, vaultIds[0])
  const { vaultId, name } = note ?? said
  // Without a name it was deleted, here or at another computer.
  if (!name || !vaultIds.includes(vaultId)) return false
  if (!note) return content.trim() !== "" && keepAsNote(get, document, said)
  const exchange = await exchangeText(noteCopy(get, document, note), { text: () => content })
  return (await takeNewName(document)) || exchange !== "unchanged"
}

/** Gives the document a note of its own, and answers whether that had to be written. */
async function keepAsNote(get: GetState, document: CollabDocument, said: NamedNote): Promise<boolean> {
  const { content = "" } = document
  const { vaultId } = said
  const place = await placeOf(said, content)
  let { name } = place
  const isBeside = name !== said.name
  if (isBeside && !place.isHere && hasLinesOf((await textHere(said)) ?? "", content)) return false
  if (!place.isHere) {
    const facts = { ...factsOf(document), ...(isBeside && { pinned: false }) }
    name = await save({ ...facts, vaultId, name, content, mustBeNew: true })
  }
  const note = { vaultId, name, cloudName: said.name }
  await noteDocument(document, note)
  await noteExchanged(noteCopy(get, document, note), content)
  if (isBeside && !place.isHere) {
    await get().loadMemory()
    const text = `The note “${said.name}” differs here and in the cloud. The cloud’s text is kept as “${name}”.`
    get().pushToast({ kind: "warn", text })
  }
  return !place.isHere
}

/** A folder that computers share brings a note's later text, and its cloud document an earlier one. */
function hasLinesOf(text: string, earlier: string): boolean {
  const lines = new Set(text.split("\n"))
  return earlier
    .trim()
    .split("\n")
    .every((line) => lines.has(line))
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

/**
 * Gives documents the new names of their notes, also of those that were renamed without the server. The document of a
 * deleted note goes with it, unless others have it.
 */
export async function tellNewNames(get: GetState): Promise<void> {
  const notes = await notedNotes()
  const isUntold = (note: CloudNote | undefined) => isNoted(get, note) && note.cloudName === undefined
  if (!get().account || !Object.values(notes).some(isUntold)) return
  // Another account may have been signed in when the list was loaded last.
  const { documents } = await callServer("listCloudDocs")
  const untold = documents.filter(({ id }) => isUntold(notes[id]))
  for (const document of untold) await quietly(tellNewName(get, document, notes[document.id]!))
  if (untold.length > 0) await get().loadCloudDocs()
}

async function tellNewName(get: GetState, document: CollabDocument, note: CloudNote): Promise<void> {
  if (note.name === null && !document.share_count) {
    await callServer("deleteCloudDoc", document.id)
    await forgetExchanged(keyOf(document))
    await noteDocument(document, { ...note, cloudName: "" })
    return
  }
  const whole = await callServer("collabGetDoc", document.id)
  const { content = "", doc_kind, title } = whole
  // What others have written there does not come back to the one who writes last.
  if (note.name) await quietly(exchangeText(noteCopy(get, whole, note), { text: () => content }))
  else await forgetExchanged(keyOf(document))
  const isLatest = async () => (await notedNotes())[document.id]?.name === note.name
  if (!(await isLatest())) return
  await callServer("upsertCloudDoc", {
    kind: "memory",
    local_id: whole.local_id ?? "",
    title: note.name ?? title,
    content,
    made_from: content,
    doc_kind,
    meta_json: JSON.stringify({ vault: note.vaultId, ...metaOf(whole), name: note.name }),
  } satisfies CloudDocumentInput)
  // It may have got yet another one meanwhile.
  if (await isLatest()) await noteDocument(document, { ...note, cloudName: note.name ?? "" })
}

/** Saves a note to the cloud, with whatever has been written there since the last time. */
export async function uploadNote(get: GetState, asked: string, vaultId: string): Promise<void> {
  const read = async () => (await get().readMemoryNote(asked, vaultId)) ?? Promise.reject(new Error("Note not found."))
  const { name } = await read()
  const { documents } = await callServer("listCloudDocs")
  const find = async () => cloudNoteIn(documents, await loadCloudNotes(get, documents), name, vaultId)
  const found = (await find()) ?? (await findSameText(get, documents, await read()))
  const whole = found && (await callServer("collabGetDoc", found.id))
  if (whole) await exchangeText(noteCopy(get, whole, { name, vaultId }), { text: () => whole.content ?? "" })
  // One whose text had nothing in common with the note's has got a note of its own.
  const known = (await find())?.id === found?.id ? whole : undefined
  const cloudName = (known && noteSaidBy(known).name) || name
  const { content, type, scope, tags, pinned } = await read()
  const vault = get().memoryVaults.find(({ id }) => id === vaultId)
  const stored = await callServer("upsertCloudDoc", {
    kind: "memory",
    local_id: known?.local_id ?? nanoid(),
    title: cloudName,
    content,
    ...(known && { made_from: known.content ?? "" }),
    doc_kind: "markdown",
    description: vault?.given ?? vault?.name ?? "",
    meta_json: JSON.stringify({ type, scope, tags, pinned, vault: vaultId, name: cloudName }),
  } satisfies CloudDocumentInput)
  await noteExchanged(noteCopy(get, stored, { name, vaultId }), content)
  if (known) await takeNewName(stored)
  else await noteDocument(stored, { vaultId, name, cloudName })
}

/** A document that another computer, or an upload whose answer was lost, has made of the same text. */
async function findSameText(
  get: GetState,
  documents: readonly CollabDocument[],
  { name, vaultId = "", content }: MemoryNote & { readonly content: string },
): Promise<CollabDocument | undefined> {
  const notes = await notedNotes()
  for (const document of documents) {
    const said = noteSaidBy(document, get().memoryVaults[0]?.id)
    if (document.kind !== "memory" || isNoted(get, notes[document.id]) || !isCalled(said, name, vaultId)) continue
    const whole = await callServer("collabGetDoc", document.id)
    if (whole.content?.trim() !== content.trim()) continue
    await noteDocument(document, { vaultId, name, cloudName: said.name })
    await noteExchanged(noteCopy(get, whole, { name, vaultId }), whole.content)
    return document
  }
  return undefined
}

/** The vault checks every field that it is given. */
function factsOf(document: CollabDocument) {
  const { type, scope, tags, pinned } = metaOf(document)
  return { type, scope, tags, pinned } as Pick<MemoryNoteInput, "type" | "scope" | "tags" | "pinned">
}

/** Answers the name that the note has got. */
async function save(input: MemoryNoteInput): Promise<string> {
  const saved = await getBridge()?.memory?.save?.(input)
  if (!saved?.ok) throw new Error(saved?.error || "Save failed.")
  return saved.meta.name
}

function noteCopy(get: GetState, document: CollabDocument, note: CloudNote): LocalCopy {
  const { vaultId } = note
  const name = note.name ?? ""
  const facts = factsOf(document)
  return {
    key: keyOf(document),
    cloudId: document.id,
    facts: JSON.stringify(facts),
    isFile: false,
    isReadOnly: false,
    read: () => textHere(note),
    write: async (content, withFacts) => void (await save({ ...(withFacts && facts), vaultId, name, content })),
    // Links here mean the note that is here.
    async keepBoth(local, cloud) {
      const isOther = cloud.trim() !== "" && cloud.trim() !== local.trim()
      if (isOther) await keepAsNote(get, document, { vaultId, name: noteSaidBy(document).name || name })
      return local
    },
  }
}
