import { isRecord, parseJson, textOf } from "../../common/json.ts"
import type { CloudChanges, CloudDocument } from "../../common/records/cloudDocuments.ts"
import type { LibraryEntry } from "../../common/records/library.ts"
import type { MemoryNoteInput } from "../../common/records/memory.ts"
import { callServer } from "../account/callServer.ts"
import { getBridge } from "../bridge.ts"
import { cloudMarkOf } from "./cloudMarks.ts"
import { mirrorOf, saveMirror } from "./cloudMirrors.ts"
import { quietly } from "./quietly.ts"

interface Pulled {
  readonly written: number
  readonly mark: string
  /** Cloud documents that now have a Library document here. */
  readonly mirrors: Readonly<Record<string, string>>
}

/** Writes what changed on the server since the last pull into the Library and the memory of this computer. */
export async function pullDocuments(
  accountId: string,
  cloudMirrors: Readonly<Record<string, string>>,
): Promise<Pulled | undefined> {
  // Without the list every document would look new and be made a second time.
  const library = await getBridge()?.library?.list?.()
  const vaults = await getBridge()?.memory?.vaults?.()
  const mark = cloudMarkOf(accountId)
  const changes = await callServer<CloudChanges>("cloudChanges", ...(mark ? [mark] : []))
  let written = 0
  const mirrors: Record<string, string> = {}
  for (const document of changes.documents ?? []) {
    const mirrorId =
      document.kind === "library" && document.local_id && library
        ? await quietly(writeDocument(document, cloudMirrors, library))
        : undefined
    if (mirrorId) mirrors[document.id] = mirrorId
    const isNote = document.kind === "memory" && (await quietly(writeNote(document, vaults?.map(({ id }) => id) ?? [])))
    if (mirrorId || isNote) written += 1
  }
  return { written, mark: changes.server_time, mirrors }
}

function writeDocument(
  document: CloudDocument,
  cloudMirrors: Readonly<Record<string, string>>,
  library: readonly LibraryEntry[],
): Promise<string> {
  const mirrorId = mirrorOf(document, cloudMirrors, library)
  return saveMirror(
    document,
    library.find(({ id }) => id === mirrorId),
  )
}

/** Into the vault that it came from, else the first one. Notes of a vault that is not set up here stay away. */
async function writeNote(document: CloudDocument, vaultIds: readonly string[]): Promise<boolean> {
  const facts = parseJson(document.meta_json ?? "")
  const { vault, ...meta } = isRecord(facts) ? facts : {}
  const vaultId = textOf(vault)
  if (vaultId && !vaultIds.includes(vaultId)) return false
  const note = {
    ...(meta as Pick<MemoryNoteInput, "type" | "scope" | "tags" | "pinned">),
    name: document.local_id || document.title,
    content: document.content ?? "",
    ...(vaultId ? { vaultId } : {}),
  }
  return (await getBridge()?.memory?.save?.(note))?.ok === true
}
