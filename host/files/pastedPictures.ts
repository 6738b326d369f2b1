import { readdir, readFile, rm, stat } from "node:fs/promises"
import { join } from "node:path"
import { setTimeout as wait } from "node:timers/promises"
import type { Host } from "../host.ts"
import { fileNameFor } from "./chatFiles.ts"

/** Until then the chats are being loaded. */
const FIRST_LOOK_MS = 15_000
/** The page saves what it has deleted a moment later. */
const SAVED_AFTER_MS = 5_000
/** Until then a picture may wait in a message box or a queue, which only the page knows. */
const UNSENT_KEPT_MS = 30 * 86_400_000

const BEGINNING = "pasted-"
const NAME = /^pasted-[0-9a-z]+\.[a-z]+/
const LONGEST_NAME = 64

/**
 * Pasted pictures are kept for the chats that name them, among them forks of each other. `isAlone`: no other instance
 * works on the folder.
 */
export function createPastedPictures(host: Host, isAlone: () => boolean) {
  const pictures = () => host.dataFile("attachments")
  const chats = () => host.dataFile("appstate/chats")

  async function removeUnnamed(candidates: readonly string[]): Promise<void> {
    const unnamed = new Set(candidates)
    // Also in what was set aside, since somebody may repair it.
    for (const file of unnamed.size > 0 ? await readdir(chats()) : []) {
      for (const name of await picturesIn(join(chats(), file))) unnamed.delete(name)
    }
    for (const name of unnamed) await rm(join(pictures(), name), { force: true })
  }

  return {
    /** What was pasted long ago and never sent, or belonged to chats that are gone. */
    async removeLeftovers(): Promise<void> {
      const before: string[] = []
      for (const name of await readdir(pictures()).catch(() => [])) {
        if (NAME.test(name) && (await isOld(join(pictures(), name)))) before.push(name)
      }
      await wait(FIRST_LOOK_MS, undefined, { ref: false })
      // In the message box of another window a picture may still wait to be sent.
      if (isAlone()) await removeUnnamed(before)
    },

    /** Called while the chat's file is still there. */
    async chatEnds(chatId: string): Promise<void> {
      const named = await picturesIn(join(chats(), fileNameFor(chatId)))
      await wait(SAVED_AFTER_MS, undefined, { ref: false })
      await removeUnnamed(named)
    },
  }
}

async function isOld(path: string): Promise<boolean> {
  const found = await stat(path).catch(() => null)
  return found !== null && Date.now() - found.mtimeMs > UNSENT_KEPT_MS
}

/** None, when there is no such chat. */
async function picturesIn(chatFile: string): Promise<readonly string[]> {
  const content = await readFile(chatFile).catch(() => Buffer.alloc(0))
  const names: string[] = []
  for (let at = content.indexOf(BEGINNING); at >= 0; at = content.indexOf(BEGINNING, at + 1)) {
    const [name] = NAME.exec(content.toString("latin1", at, at + LONGEST_NAME)) ?? []
    if (name) names.push(name)
  }
  return names
}
