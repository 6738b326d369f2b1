import type { FileHandle } from "node:fs/promises"
import type { ToolContext } from "./tool.ts"

/** The version of each file that an agent has last read or written. */
const known = new Map<string, string>()

type Call = Pick<ToolContext, "folder" | "meta">

/**
 * What a command has printed of a file makes it no better known: it may have changed on the way. After a change, a part
 * of it says nothing of the rest.
 */
export function noteKnown(call: Call, path: string, version: string, isAll = true): void {
  const key = keyOf(call, path)
  if (isAll || !known.has(key)) known.set(key, version)
}

/** Whether it still is what they know. */
export const isKnown = async (call: Call, path: string, file: FileHandle): Promise<boolean> =>
  known.get(keyOf(call, path)) === (await versionOf(file))

/** After an edit the file is as well known as `edited` was before. */
export async function writeKnown(call: Call, path: string, content: Uint8Array, edited?: FileHandle): Promise<void> {
  const isAllKnown = !edited || (await isKnown(call, path, edited))
  await call.folder.writeFile(path, content)
  if (!isAllKnown) return
  await using written = await call.folder.openFile(path)
  noteKnown(call, path, await versionOf(written))
}

const keyOf = ({ folder, meta }: Call, path: string): string =>
  `${meta.chatId ?? ""} ${meta.subAgentId ?? ""} ${folder.path(path)}`

/** Taken before a file is read: it may be changed meanwhile. */
export async function versionOf(file: FileHandle): Promise<string> {
  const { size, mtimeNs } = await file.stat({ bigint: true })
  return `${size} ${mtimeNs}`
}
