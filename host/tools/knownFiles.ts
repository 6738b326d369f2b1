import type { FileHandle } from "node:fs/promises"
import { KnownVersions, mustBeRead } from "../../common/tools/knownVersions.ts"
import type { ToolContext } from "./tool.ts"

/** The files as each agent knows all of them. */
const known = new KnownVersions()
/** The same, also where it has only seen a part since they were changed. */
const seen = new KnownVersions()

type Call = Pick<ToolContext, "folder" | "meta">

/**
 * What a command has printed of a file makes it no better known: it may have changed on the way. After a change, a part
 * of it says nothing of the rest.
 */
export function noteKnown({ folder, meta }: Call, path: string, version: string, isAll = true): void {
  const place = folder.path(path)
  seen.note(meta, place, version)
  if (isAll || known.find(meta, place) === undefined) known.note(meta, place, version)
}

/** Whether it still is what they know. */
export const isKnown = async ({ folder, meta }: Call, path: string, file: FileHandle): Promise<boolean> =>
  known.find(meta, folder.path(path)) === (await versionOf(file))

/** After an edit the file is as well known as `edited` was before. Without one, all that stands there is replaced. */
export async function writeKnown(call: Call, path: string, content: Uint8Array, edited?: FileHandle): Promise<void> {
  if (!edited) await refuseChanged(call, path)
  const isAllKnown = !edited || (await isKnown(call, path, edited))
  await call.folder.writeFile(path, content)
  if (!isAllKnown) return
  await using written = await call.folder.openFile(path)
  noteKnown(call, path, await versionOf(written))
}

/** Somebody has worked on the file since the agent last saw it. One that it has never seen it may replace. */
async function refuseChanged({ folder, meta }: Call, path: string): Promise<void> {
  const last = seen.find(meta, folder.path(path))
  if (last === undefined) return
  await using file = await folder.openFile(path).catch(() => null)
  if (file && (await versionOf(file)) !== last) throw mustBeRead(path)
}

/** Taken before a file is read: it may be changed meanwhile. */
export async function versionOf(file: FileHandle): Promise<string> {
  const { size, mtimeNs } = await file.stat({ bigint: true })
  return `${size} ${mtimeNs}`
}
