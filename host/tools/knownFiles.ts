import type { FileHandle } from "node:fs/promises"
import type { ToolContext } from "./tool.ts"

/** The version of each file that the agents of a chat have last read or written. */
const known = new Map<string, string>()

type Call = Pick<ToolContext, "folder" | "meta">

/** What a command has printed of a file makes it no better known: it may have changed on the way. */
export async function noteKnown(call: Call, path: string, file: FileHandle): Promise<void> {
  known.set(keyOf(call, path), await versionOf(file))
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
  await noteKnown(call, path, written)
}

const keyOf = ({ folder, meta }: Call, path: string): string => `${meta.chatId ?? ""} ${folder.path(path)}`

async function versionOf(file: FileHandle): Promise<string> {
  const { size, mtimeNs } = await file.stat({ bigint: true })
  return `${size} ${mtimeNs}`
}
