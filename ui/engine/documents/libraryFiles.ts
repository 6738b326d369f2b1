import { isFileKind } from "../../../common/fileKinds.ts"
import { isRecord, type JsonRecord, listOf, parseJson, recordOf, textOf } from "../../../common/json.ts"
import type { LibraryEntry } from "../../../common/records/library.ts"
import { accessClassOf, pathArguments } from "../../../common/tools/access.ts"
import { leadsTo } from "../../../common/tools/paths.ts"
import { cloudCopies, cloudIdOf, fetchNewest, isOfOthers } from "../../state/cloud/cloudMirrors.ts"
import { cloudNoteIn, isNewerThanCloud } from "../../state/cloud/noteDocuments.ts"
import { noteInWork } from "../../state/documentsInWork.ts"
import { useAppStore } from "../../state/store.ts"
import { libraryFiles } from "../turn/chatReads.ts"

// Tools of the host know documents by their files. Of those that are in the cloud too, a file may be older than what the
// user sees, and what is written into it may reach nobody.

/**
 * Before the host runs a call: the documents that it names get their newest texts. Throws for the mere copy of what
 * somebody else shares.
 */
export async function openLibraryFiles(tool: string, args: JsonRecord, place: CallPlace): Promise<void> {
  const target = await targetOf(tool, args, place)
  const named = await documentsAt(pathArguments(tool, args), place, textOf(args.command))
  const onlyReads = accessClassOf(tool, args) === "read"
  for (const document of new Set([...target, ...named])) {
    const shared = wayToShared(document)
    if (shared && (!isFileKind(document.kind) || target.includes(document))) {
      throw new Error(`This file is only a copy of “${document.title}”, of which nobody else gets a change. ${shared}`)
    }
    if (place.chatId && !onlyReads) noteInWork(document.id, place.chatId)
    await fetchNewest(useAppStore.getState, document.id)
  }
}

/** After it: the model hears what the host does not know. */
export async function withCloudFacts(
  tool: string,
  args: JsonRecord,
  result: string,
  place: CallPlace,
): Promise<string> {
  if (tool === "list_library") return withoutMereCopies(result)
  if (tool === "update_memory") return withNoteFact(result)
  const { cloudDocs, ui } = useAppStore.getState()
  const copies = cloudCopies(cloudDocs, ui.cloudMirrors)
  const [copy] = (await targetOf(tool, args, place)).flatMap(({ id }) => copies.get(id) ?? [])
  if (!copy) return result
  const whose = copy.share_count > 0 ? "copy in the cloud, which others open," : "copy in the cloud"
  const fact = `The document's ${whose} still shows what was there before. Say so, and offer to bring it up to date with upload_library_doc.`
  const answer = parseJson(result)
  return isRecord(answer) ? JSON.stringify({ ...answer, cloud_copy: fact }) : `${result} ${fact}`
}

/** A note that was changed, and whose copy in the cloud the next automation uses. */
async function withNoteFact(result: string): Promise<string> {
  const answer = recordOf(parseJson(result))
  const { memoryVaults, cloudDocs, cloudNotes, readMemoryNote } = useAppStore.getState()
  const [name, vault] = [textOf(answer.updated), memoryVaults.find((one) => one.name === answer.vault)]
  const copy = vault && cloudNoteIn(cloudDocs, cloudNotes, name, vault.id)
  const note = copy && (await readMemoryNote(name, vault.id))
  if (!note || !(await isNewerThanCloud(copy, note.content))) return result
  const fact =
    "The note's copy in the cloud, which automations use, still has its earlier text. Say so, and offer to bring it up to date with upload_memory_note."
  return JSON.stringify({ ...answer, cloud_copy: fact })
}

interface CallPlace {
  /** Where relative paths begin. */
  readonly folder: string | null | undefined
  readonly chatId: string | undefined
}

/** What the call writes into. */
async function targetOf(tool: string, args: JsonRecord, place: CallPlace): Promise<readonly LibraryEntry[]> {
  if (/^(edit|write)_/.test(tool)) return documentsAt([textOf(args.path)], place)
  if (!/^save_(dashboard|document)$/.test(tool)) return []
  return useAppStore.getState().library.filter(({ id }) => id === args.id)
}

/**
 * The documents whose own files the paths lead to, or the command names in full. In the chat beside a document the viewer
 * keeps its file and the cloud in step.
 */
async function documentsAt(
  paths: readonly string[],
  { folder, chatId = "" }: CallPlace,
  command = "",
): Promise<readonly LibraryEntry[]> {
  if (!command && !paths.some(Boolean)) return []
  const ownId = useAppStore.getState().chats[chatId]?.libraryDocId
  const written = command.replaceAll("\\ ", " ")
  const isNamed = (file: string) => written.includes(file) || paths.some((path) => leadsTo(file, folder ?? "", path))
  return [...(await libraryFiles())].flatMap(([file, entry]) => (entry.id !== ownId && isNamed(file) ? entry : []))
}

/** How an agent gets to a document of somebody else; undefined for the user's own. */
export function wayToShared({ id, kind }: Pick<LibraryEntry, "id" | "kind">): string | undefined {
  const state = useAppStore.getState()
  if (!isOfOthers(id, state.ui)) return undefined
  const owner = "It belongs to somebody else, who shares it with the user"
  if (isFileKind(kind)) return `${owner} and alone can change it.`
  return `${owner}. Read it with cloud_read and change it with cloud_write: its id there is "${cloudIdOf(id, state)}".`
}

/** The copies of what others share are no files to work with. */
function withoutMereCopies(result: string): string {
  const list = recordOf(parseJson(result))
  const { library } = useAppStore.getState()
  const documents = listOf(list.documents).map((document) => {
    const entry = library.find(({ id }) => id === recordOf(document).id)
    const shared = entry && wayToShared(entry)
    if (!shared) return document
    const { title, kind, changed, path } = recordOf(document)
    return { title, kind, changed, shared, ...(isFileKind(entry.kind) && { path }) }
  })
  return JSON.stringify({ ...list, documents })
}
