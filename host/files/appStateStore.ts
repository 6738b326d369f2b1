import { mkdirSync, readFileSync, rmSync, statSync, utimesSync } from "node:fs"
import { join } from "node:path"
import { isRecord, type JsonRecord, listOf, recordOf } from "../../common/json.ts"
import type { Chat } from "../../common/records/chat.ts"
import type { AppStateMeta, AppStatePatch, SavedAppState, SavedChats } from "../../common/records/workspace.ts"
import {
  byId,
  fileNameFor,
  firstPortion,
  listChatFiles,
  readChatFiles,
  readChatFilesNow,
  readOrSetAside,
} from "./chatFiles.ts"
import { chatsThatCanWait } from "./chatsThatCanWait.ts"
import { writeAtomicSync } from "./writeAtomic.ts"

type Chats = Readonly<Record<string, Chat>>
type WholeState = Omit<AppStateMeta, "chatOrder"> & { readonly chats?: Chats }

/** So much newer is our own record than the single file written at the same quit. */
const SNAPSHOT_LEAD_MS = 2_000
/** Chats that go to the page together hold it up for less than a frame. For the first of them the window waits. */
const PORTION_BYTES = 500_000
const FIRST_PORTION_BYTES = 100_000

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

  /** Null when nothing was ever saved. Throws when the folder of the chats cannot be listed. */
  async function get({ inPortions = false } = {}): Promise<SavedAppState | null> {
    const names = listChatFiles(chatFolder)
    known = new Set(names)
    if (isSingleFileNewer()) {
      const single = await readSingleFile()
      if (single) return { ...single, chats: Object.fromEntries(chatsOf(single)), split: false }
    }
    const meta = await readOrSetAside(metaFile, ({ projects }) => Array.isArray(projects))
    if (!isRecord(meta)) return recover(names)
    const isThere = new Set(names)
    const canWait = inPortions ? chatsThatCanWait(meta).filter((id) => isThere.has(fileNameFor(id))) : []
    const coming = canWait.slice(firstPortion(chatFolder, canWait, FIRST_PORTION_BYTES).length)
    const later = new Set(coming.map(fileNameFor))
    const { chatOrder, ...rest } = meta
    const order = listOf(chatOrder).filter((id) => typeof id === "string")
    const { chats, unread } = await readChats(
      names.filter((name) => !later.has(name)),
      order.filter((id) => !later.has(fileNameFor(id))),
    )
    return {
      ...rest,
      chats,
      split: true,
      ...(unread.length > 0 && { unread }),
      ...(coming.length > 0 && { coming, chatOrder: order }),
    }
  }

  function more(ids: readonly string[]): Promise<SavedChats> {
    const portion = firstPortion(chatFolder, ids, PORTION_BYTES)
    return readChats(portion.map(fileNameFor), portion)
  }

  /** What these files hold, which should be the chats `expected`. A damaged one is put back as it was at the last quit. */
  async function readChats(names: readonly string[], expected: readonly string[]): Promise<SavedChats> {
    const { loaded, damaged } = await readChatFiles(chatFolder, names)
    const unread = expected.filter((id) => !loaded.has(id))
    const lost = unread.filter((id) => damaged.includes(fileNameFor(id)))
    const copies = chatsOf(lost.length > 0 ? await readSingleFile() : null)
    for (const chat of lost.flatMap((id) => copies.get(id) ?? [])) {
      writeAtomicSync(join(chatFolder, fileNameFor(chat.id)), JSON.stringify(chat))
      loaded.set(chat.id, chat)
    }
    return { chats: inOrder(expected, loaded), unread }
  }

  /**
   * Without `meta.json` this is the first start after an older version, or the file is lost. Then its last copy serves,
   * with every chat that has a file of its own. The page files those that no project lists, and its first save is whole.
   */
  async function recover(names: readonly string[]): Promise<SavedAppState | null> {
    const [single, { loaded }] = await Promise.all([readSingleFile(), readChatFiles(chatFolder, names)])
    if (!single && loaded.size === 0) return null
    return { projects: [], ...single, chats: Object.fromEntries([...chatsOf(single), ...loaded]), split: false }
  }

  /** Taken for an empty workspace, another program's file of this name would have all chats removed. */
  async function readSingleFile(): Promise<JsonRecord | null> {
    const single = await readOrSetAside(singleFile, ({ projects, chats }) => Array.isArray(projects) && isRecord(chats))
    return isRecord(single) ? single : null
  }

  function isSingleFileNewer(): boolean {
    const [metaTime, singleTime] = [mtimeOf(metaFile), mtimeOf(singleFile)]
    return singleTime !== null && metaTime !== null && singleTime > metaTime
  }

  function putMetaAheadOfSingleFile(): void {
    const ahead = new Date(Math.max(Date.now(), mtimeOf(singleFile) ?? 0) + SNAPSHOT_LEAD_MS)
    utimesSync(metaFile, ahead, ahead)
  }

  // The chats go first: `meta` says how far the server has them, and must never be ahead of them. Files are removed last:
  // a crash before that brings a deleted chat back whole, and never leaves its place without it.
  function patch({ meta, chats = {}, removed = [], full = false }: AppStatePatch): boolean {
    mkdirSync(chatFolder, { recursive: true })
    known ??= new Set(listChatFiles(chatFolder))
    const written = new Set<string>()
    for (const [id, chat] of Object.entries(chats)) {
      const name = fileNameFor(id)
      writeAtomicSync(join(chatFolder, name), JSON.stringify(chat))
      written.add(name)
      known.add(name)
    }
    if (meta) {
      writeAtomicSync(metaFile, JSON.stringify(meta))
      // After the clock was set back, the copy of the last quit would win over all work since.
      if (isSingleFileNewer()) putMetaAheadOfSingleFile()
    }
    const others = full ? [...known].filter((name) => !written.has(name)) : []
    for (const name of [...removed.map(fileNameFor), ...others]) removeQuietly(join(chatFolder, name))
    return true
  }

  function set({ chats = {}, ...rest }: WholeState): boolean {
    return patch({ meta: { ...rest, chatOrder: Object.keys(chats) }, chats, full: true })
  }

  /** Writes the single file for older versions that share this folder. False when there is nothing to write. */
  function writeLegacySnapshot(): boolean {
    if (mtimeOf(metaFile) === null) return false
    const { chatOrder, ...rest } = JSON.parse(readFileSync(metaFile, "utf8")) as JsonRecord
    writeAtomicSync(singleFile, JSON.stringify({ ...rest, chats: inOrder(chatOrder, readChatFilesNow(chatFolder)) }))
    putMetaAheadOfSingleFile()
    return true
  }

  return { get, more, patch, set, writeLegacySnapshot }
}

/** First the chats that `order` names, then all others. */
function inOrder(order: unknown, loaded: ReadonlyMap<string, Chat>): Chats {
  const ids = new Set([...(listOf(order) as string[]).filter((id) => loaded.has(id)), ...loaded.keys()])
  return Object.fromEntries([...ids].map((id) => [id, loaded.get(id) as Chat]))
}

const chatsOf = (single: JsonRecord | null) => byId(Object.values(recordOf(single?.chats)))

function mtimeOf(path: string): number | null {
  return statSync(path, { throwIfNoEntry: false })?.mtimeMs ?? null
}

function removeQuietly(path: string): void {
  try {
    rmSync(path, { force: true })
  } catch {
    // The file comes back as a chat at the next start, which is better than a refused save.
  }
}
