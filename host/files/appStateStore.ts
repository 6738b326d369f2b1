import { readFileSync, statSync, utimesSync } from "node:fs"
import { join } from "node:path"
import { mergeChats } from "../../common/chats/mergeChats.ts"
import { isRecord, type JsonRecord, listOf, recordOf } from "../../common/json.ts"
import type { Chat } from "../../common/records/chat.ts"
import type { AppStateMeta, SavedAppState, SavedChats } from "../../common/records/workspace.ts"
import { byId, fileNameFor, firstPortion, listChatFiles, readChatFiles, readOrSetAside } from "./chatFiles.ts"
import { chatsThatCanWait } from "./chatsThatCanWait.ts"
import { stampOf } from "./recentChats.ts"
import { createSaves } from "./saves.ts"
import { isOwnCopy, writeSingleFile } from "./singleFile.ts"

type Chats = Readonly<Record<string, Chat>>
type WholeState = Omit<AppStateMeta, "chatOrder"> & { readonly chats?: Chats }

/** So much newer is our own record than the single file written at the same quit. */
const SNAPSHOT_LEAD_MS = 2_000
/** Each portion costs the page a look through all chats, and holds it up. For the first of them the window waits. */
const PORTION_BYTES = 4_000_000
const FIRST_PORTION_BYTES = 100_000

/**
 * Projects and chats: a small file for all but the chats, and one for each chat, so that a save writes only what has
 * changed. Older versions kept everything in `appstate.json`; it is written at each quit, and wins when one of them has
 * written it later.
 */
export function createAppState(userData: string) {
  const metaFile = join(userData, "appstate", "meta.json")
  const chatFolder = join(userData, "appstate", "chats")
  const singleFile = join(userData, "appstate.json")
  const saves = createSaves(metaFile, chatFolder, () => {
    // After the clock was set back, the copy of the last quit would win over all work since.
    if (isSingleFileNewer()) putMetaAheadOfSingleFile()
  })

  /** Null when nothing was ever saved. Throws when the folder of the chats cannot be listed. */
  async function get({ inPortions = false } = {}): Promise<SavedAppState | null> {
    const names = listChatFiles(chatFolder)
    const metaStamp = stampOf(metaFile)
    if (isSingleFileNewer() && !isOwnCopy(singleFile)) {
      const single = await readSingleFile()
      if (single) {
        beginAnew(names, metaStamp)
        return { projects: [], ...single, chats: await withOwnFiles(chatsOf(single), names), split: false }
      }
    }
    const meta = await readOrSetAside(metaFile, ({ projects }) => Array.isArray(projects))
    if (!isRecord(meta)) {
      beginAnew(names, null)
      return recover(names)
    }
    saves.begin(meta, metaStamp)
    const isThere = new Set(names)
    const canWait = inPortions ? chatsThatCanWait(meta).filter((id) => isThere.has(fileNameFor(id))) : []
    const coming = canWait.slice(firstPortion(chatFolder, canWait, FIRST_PORTION_BYTES).length)
    const later = new Set(coming.map(fileNameFor))
    const { chatOrder, ...rest } = meta
    const order = listOf(chatOrder).filter((id) => typeof id === "string")
    const { chats, unreadable } = await readChats(
      names.filter((name) => !later.has(name)),
      order.filter((id) => !later.has(fileNameFor(id))),
    )
    return {
      ...rest,
      chats,
      split: true,
      ...(unreadable.length > 0 && { unreadable }),
      ...(coming.length > 0 && { coming, chatOrder: order }),
    }
  }

  /** What an older version has not known of is there still, be it a chat or what was said in one. */
  async function withOwnFiles(chats: ReadonlyMap<string, Chat>, names: readonly string[]): Promise<Chats> {
    const all = new Map((await readChatFiles(chatFolder, names)).loaded)
    for (const [id, chat] of chats) {
      const own = all.get(id)
      all.set(id, own?.messages && chat.messages ? mergeChats(chat, own) : chat)
    }
    return inOrder([...chats.keys()], all)
  }

  /** The page's first save will stand for all that is there now. */
  function beginAnew(names: readonly string[], metaStamp: string | null): void {
    saves.begin(null, metaStamp)
    for (const name of names) saves.noteSeen(name, saves.files.stampOf(name))
  }

  function more(ids: readonly string[]): Promise<SavedChats> {
    const portion = firstPortion(chatFolder, ids, PORTION_BYTES)
    return readChats(portion.map(fileNameFor), portion)
  }

  /** What these files hold, which should be the chats `expected`. A damaged one is put back as it was at the last quit. */
  async function readChats(names: readonly string[], expected: readonly string[]): Promise<SavedChats> {
    const stamps = new Map(names.map((name) => [name, saves.files.stampOf(name)]))
    const { loaded, damaged } = await readChatFiles(chatFolder, names)
    for (const name of [...loaded.keys()].map(fileNameFor)) saves.noteSeen(name, stamps.get(name) ?? null)
    const unreadable = expected.filter((id) => !loaded.has(id))
    const lost = unreadable.filter((id) => damaged.includes(fileNameFor(id)))
    const copies = chatsOf(lost.length > 0 ? await readSingleFile() : null)
    for (const chat of lost.flatMap((id) => copies.get(id) ?? [])) {
      saves.noteSeen(fileNameFor(chat.id), saves.files.write(chat))
      loaded.set(chat.id, chat)
    }
    return { chats: inOrder(expected, loaded), unreadable }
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

  function set({ chats = {}, ...rest }: WholeState): boolean {
    saves.save({ meta: { ...rest, chatOrder: Object.keys(chats) }, chats, full: true })
    return true
  }

  /** Writes the single file for older versions that share this folder. False when there is nothing to write. */
  function writeLegacySnapshot(): boolean {
    if (mtimeOf(metaFile) === null) return false
    const meta = JSON.parse(readFileSync(metaFile, "utf8")) as JsonRecord
    writeSingleFile(meta, { singleFile, chatFolder, isSound: saves.isSound })
    putMetaAheadOfSingleFile()
    return true
  }

  return { get, more, patch: saves.save, set, news: saves.news, hasNews: saves.hasNews, writeLegacySnapshot }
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
