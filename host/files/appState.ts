import { mkdirSync, readdirSync, readFileSync, rmSync, statSync, utimesSync } from "node:fs"
import { readFile } from "node:fs/promises"
import { join } from "node:path"
import { setTimeout as wait } from "node:timers/promises"
import { isRecord, type JsonRecord, listOf } from "../../common/json.ts"
import type { Chat } from "../../common/records/chat.ts"
import type { AppStateMeta, AppStatePatch, SavedAppState } from "../../common/records/workspace.ts"
import { isMissing, setAside } from "./jsonFile.ts"
import { replaceFileSync } from "./replaceFile.ts"

type Chats = Readonly<Record<string, Chat>>
type WholeState = Omit<AppStateMeta, "chatOrder"> & { readonly chats?: Chats }

/** So much newer is our own record than the single file written at the same quit. */
const SNAPSHOT_LEAD_MS = 2_000

/**
 * Projects and chats: a small file for all but the chats, and one for each chat, so that a save writes only what has
 * changed. Older versions kept everything in `appstate.json`; it is written at each quit and wins when it is newer.
 */
export function createAppState(userData: string) {
  const metaFile = join(userData, "appstate", "meta.json")
  const chatFolder = join(userData, "appstate", "chats")
  const singleFile = join(userData, "appstate.json")
  /** The chat files that a whole save stands for. Those of another window on this folder appear later. */
  let known: Set<string> | undefined
  const knownFiles = () => {
    known ??= new Set(chatFiles(listFolder(chatFolder)))
    return known
  }

  /** Null when nothing was ever saved. Throws when the folder of the chats cannot be listed. */
  async function get(): Promise<SavedAppState | null> {
    known = undefined
    knownFiles()
    const metaTime = modifiedAt(metaFile)
    const singleTime = modifiedAt(singleFile)
    if (singleTime !== null && metaTime !== null && singleTime > metaTime) {
      const single = await readOrSetAside(singleFile)
      if (single) return { ...single, chats: chatsOf(single), split: false }
    }
    const meta = await readOrSetAside(metaFile)
    const loaded = await loadChats(chatFolder)
    return meta ? joined(meta, loaded) : recover(await readOrSetAside(singleFile), loaded)
  }

  /**
   * Without `meta.json` this is the first start after an older version, or the file is lost. Then its last copy serves,
   * with every chat that has a file of its own. The page files those that no project lists, and its first save is whole.
   */
  function recover(single: JsonRecord | null, loaded: ReadonlyMap<string, Chat>): SavedAppState | null {
    if (!single && loaded.size === 0) return null
    const chats = { ...(single && chatsOf(single)), ...Object.fromEntries(loaded) }
    return { projects: [], ...single, chats, split: false }
  }

  // The chats go first: `meta` says how far the server has them, and must never be ahead of them. Files are removed last:
  // a crash before that brings a deleted chat back whole, and never leaves its place without it.
  function patch({ meta, chats = {}, removed = [], full = false }: AppStatePatch): boolean {
    mkdirSync(chatFolder, { recursive: true })
    const earlier = knownFiles()
    const written = new Set<string>()
    for (const [id, chat] of Object.entries(chats)) {
      const name = chatFileName(id)
      replaceFileSync(join(chatFolder, name), JSON.stringify(chat))
      written.add(name)
      earlier.add(name)
    }
    if (meta) replaceFileSync(metaFile, JSON.stringify(meta))
    const others = full ? [...earlier].filter((name) => !written.has(name)) : []
    for (const name of [...removed.map(chatFileName), ...others]) removeQuietly(join(chatFolder, name))
    return true
  }

  function set({ chats = {}, ...rest }: WholeState): boolean {
    return patch({ meta: { ...rest, chatOrder: Object.keys(chats) }, chats, full: true })
  }

  /** Writes the single file for older versions that share this folder. False when there is nothing to write. */
  function writeSnapshot(): boolean {
    if (modifiedAt(metaFile) === null) return false
    const { chatOrder, ...rest } = JSON.parse(readFileSync(metaFile, "utf8")) as JsonRecord
    const chats = chatFiles(readdirSync(chatFolder)).map((name) => readChatNow(join(chatFolder, name)))
    const loaded = new Map(chats.filter((chat) => chat !== null).map((chat) => [chat.id, chat]))
    replaceFileSync(singleFile, JSON.stringify({ ...rest, chats: inOrder(chatOrder, loaded) }))
    const ahead = new Date(Date.now() + SNAPSHOT_LEAD_MS)
    utimesSync(metaFile, ahead, ahead)
    return true
  }

  return { get, patch, set, writeSnapshot }
}

// ---- names and order ----

/** Ids of the server and of older versions may hold characters that no file name can. */
function chatFileName(id: string): string {
  if (/^[A-Za-z0-9_-]{1,128}$/.test(id)) return `${id}.json`
  return `x-${Buffer.from(id).toString("hex").slice(0, 200)}.json`
}

const chatFiles = (names: readonly string[]) => names.filter((name) => name.endsWith(".json"))

function joined({ chatOrder, ...rest }: JsonRecord, loaded: ReadonlyMap<string, Chat>): SavedAppState {
  const unread = listOf(chatOrder).filter((id) => typeof id === "string" && !loaded.has(id)) as string[]
  return { ...rest, chats: inOrder(chatOrder, loaded), split: true, ...(unread.length > 0 && { unread }) }
}

/** First the chats that `order` names, then all others. */
function inOrder(order: unknown, loaded: ReadonlyMap<string, Chat>): Chats {
  const ids = new Set([...(listOf(order) as string[]).filter((id) => loaded.has(id)), ...loaded.keys()])
  return Object.fromEntries([...ids].map((id) => [id, loaded.get(id) as Chat]))
}

// ---- reading ----

const chatsOf = (state: JsonRecord): Chats => (isRecord(state.chats) ? (state.chats as unknown as Chats) : {})

async function loadChats(folder: string): Promise<Map<string, Chat>> {
  const chats: unknown[] = await Promise.all(
    chatFiles(listFolder(folder)).map((name) => readOrSetAside(join(folder, name))),
  )
  return new Map(chats.filter(isChat).map((chat) => [chat.id, chat]))
}

/** Null for a missing file, and for one that no longer holds a record; its bytes stay under another name. */
async function readOrSetAside(path: string): Promise<JsonRecord | null> {
  try {
    const content: unknown = JSON.parse(await readPatiently(path))
    if (isRecord(content)) return content
  } catch (error) {
    if (isMissing(error)) return null
  }
  setAside(path)
  return null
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

function readChatNow(path: string): Chat | null {
  try {
    const content: unknown = JSON.parse(readFileSync(path, "utf8"))
    return isChat(content) ? content : null
  } catch {
    return null
  }
}

// The page repairs what is missing in a chat; only its id matters here.
const isChat = (content: unknown): content is Chat => isRecord(content) && typeof content.id === "string"

function listFolder(path: string): readonly string[] {
  try {
    return readdirSync(path)
  } catch (error) {
    if (isMissing(error)) return []
    throw error
  }
}

function modifiedAt(path: string): number | null {
  return statSync(path, { throwIfNoEntry: false })?.mtimeMs ?? null
}

function removeQuietly(path: string): void {
  try {
    rmSync(path, { force: true })
  } catch {
    // The file comes back as a chat at the next start, which is better than a refused save.
  }
}
