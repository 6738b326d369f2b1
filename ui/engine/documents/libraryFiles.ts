import { isFileKind } from "../../../common/fileKinds.ts"
import { isRecord, type JsonRecord, listOf, parseJson, recordOf, textOf } from "../../../common/json.ts"
import type { LibraryEntry } from "../../../common/records/library.ts"
import { pathArguments } from "../../../common/tools/access.ts"
import { cloudCopies, cloudIdOf, fetchNewest, isOfOthers } from "../../state/cloud/cloudMirrors.ts"
import { useAppStore } from "../../state/store.ts"

// Tools of the host know documents by their files. Of those that are in the cloud too, a file may be older than what the
// user sees, and what is written into it may reach nobody.

/**
 * Before the host runs a call: the documents that it names get their newest texts. Throws for the mere copy of what
 * somebody else shares.
 */
export async function openLibraryFiles(tool: string, args: JsonRecord, chatId: string | undefined): Promise<void> {
  const target = targetOf(tool, args)
  for (const document of documentsIn([target, ...pathArguments(tool, args), textOf(args.command)], chatId)) {
    const shared = wayToShared(document)
    if (shared && (!isFileKind(document.kind) || target.includes(document.id))) {
      throw new Error(`This file is only a copy of “${document.title}”, of which nobody else gets a change. ${shared}`)
    }
    await fetchNewest(useAppStore.getState, document.id)
  }
}

/** After it: the model hears what the host does not know. */
export function withCloudFacts(tool: string, args: JsonRecord, result: string, chatId: string | undefined): string {
  if (tool === "list_library") return withoutMereCopies(result)
  const { cloudDocs, ui } = useAppStore.getState()
  const copies = cloudCopies(cloudDocs, ui.cloudMirrors)
  if (!documentsIn([targetOf(tool, args)], chatId).some(({ id }) => copies.has(id))) return result
  const answer = parseJson(result)
  return isRecord(answer) ? JSON.stringify({ ...answer, cloud_copy: OLD_COPY }) : `${result} ${OLD_COPY}`
}

/** What the call writes into. */
function targetOf(tool: string, args: JsonRecord): string {
  if (/^(edit|write)_/.test(tool)) return textOf(args.path)
  return /^save_(dashboard|document)$/.test(tool) ? textOf(args.id) : ""
}

/** By the ids in their file names. In the chat beside a document the viewer keeps its file and the cloud in step. */
function documentsIn(texts: readonly string[], chatId = ""): readonly LibraryEntry[] {
  const { library, chats } = useAppStore.getState()
  const ownId = chats[chatId]?.libraryDocId
  return library.filter(({ id }) => id !== ownId && texts.some((text) => text.includes(id)))
}

const OLD_COPY =
  "The document's copy in the cloud, which others open, still shows what was there before. Say so, and offer to bring it up to date with upload_library_doc."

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
    const { title, kind, path } = recordOf(document)
    return { title, kind, shared, ...(isFileKind(entry.kind) && { path }) }
  })
  return JSON.stringify({ ...list, documents })
}
