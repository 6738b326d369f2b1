import { readdirSync, readFileSync, statSync } from "node:fs"
import { readFile } from "node:fs/promises"
import { join } from "node:path"
import { setTimeout as wait } from "node:timers/promises"
import { isRecord, type JsonRecord } from "../../common/json.ts"
import type { Chat } from "../../common/records/chat.ts"
import { isMissing, setAside } from "./jsonFile.ts"

const SAFE = /^[A-Za-z0-9_-]{1,128}$/

/** Ids of the server and of older versions may hold characters that no file name can. */
export function fileNameFor(id: string): string {
  if (SAFE.test(id)) return `${id}.json`
  return `x-${Buffer.from(id).toString("hex").slice(0, 200)}.json`
}

/** The id that a file name stands for. Of a long one with special characters the name holds only the beginning. */
export function idOf(name: string): string {
  const text = name.slice(0, -".json".length)
  return /^x-([0-9a-f]{2})+$/.test(text) ? Buffer.from(text.slice(2), "hex").toString() : text
}

/** Throws when the folder is there but cannot be listed. */
export function listChatFiles(folder: string): readonly string[] {
  try {
    return readdirSync(folder).filter((name) => name.endsWith(".json"))
  } catch (error) {
    if (isMissing(error)) return []
    throw error
  }
}

/** The first of these chats, at least one, as many as make so many bytes. */
export function firstPortion(folder: string, ids: readonly string[], maxBytes: number): readonly string[] {
  let bytes = 0
  const end = ids.findIndex((id, index) => {
    bytes += statSync(join(folder, fileNameFor(id)), { throwIfNoEntry: false })?.size ?? 0
    return index > 0 && bytes > maxBytes
  })
  return end < 0 ? ids : ids.slice(0, end)
}

/** The chats in these files by their ids, and the names of the files that were damaged. Those are set aside. */
export async function readChatFiles(folder: string, names: readonly string[]) {
  // A record without an id is not ours to move.
  const isSound = (content: JsonRecord) => typeof content.id !== "string" || isChat(content)
  const contents = await Promise.all(names.map((name) => readOrSetAside(join(folder, name), isSound)))
  return {
    loaded: byId(contents),
    damaged: names.filter((_, index) => contents[index] === "damaged"),
  }
}

/** Without waiting. What cannot be read, or holds no chat, is null and left alone. */
export function readChatFile(path: string): Chat | null {
  try {
    const content: unknown = JSON.parse(readFileSync(path, "utf8"))
    return isChat(content) ? content : null
  } catch {
    return null
  }
}

export function byId(contents: readonly unknown[]): Map<string, Chat> {
  return new Map(contents.filter(isChat).map((chat) => [chat.id, chat]))
}

/** The page adds what is missing in a chat, but has to be able to walk through what is there. */
function isChat(content: unknown): content is Chat {
  const isSegment = ({ kind, steps }: JsonRecord) => kind !== "tools" || isListOf(steps)
  const isMessage = ({ segments }: JsonRecord) => isListOf(segments ?? [], isSegment)
  return isRecord(content) && typeof content.id === "string" && isListOf(content.messages ?? [], isMessage)
}

function isListOf(value: unknown, fits: (element: JsonRecord) => boolean = () => true): boolean {
  return Array.isArray(value) && value.every((element) => isRecord(element) && fits(element))
}

/** The bytes of a file that cannot be read, or holds something else than it should, stay under another name. */
export async function readOrSetAside(
  path: string,
  isSound: (content: JsonRecord) => boolean,
): Promise<JsonRecord | "missing" | "damaged"> {
  try {
    const content: unknown = JSON.parse(await readPatiently(path))
    if (isRecord(content) && isSound(content)) return content
  } catch (error) {
    if (isMissing(error)) return "missing"
  }
  setAside(path)
  return "damaged"
}

/** Another program, such as a virus scanner, may hold the file for a moment. */
async function readPatiently(path: string): Promise<string> {
  try {
    return await readFile(path, "utf8")
  } catch (error) {
    if (isMissing(error)) throw error
    await wait(200)
    return readFile(path, "utf8")
  }
}
