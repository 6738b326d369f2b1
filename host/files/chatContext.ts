import { readFile, rm } from "node:fs/promises"
import { join } from "node:path"
import { writeAtomic } from "./writeAtomic.ts"

/** Only such ids become part of a path. */
const SAFE_ID = /^[A-Za-z0-9_-]{1,64}$/

/** The model messages behind each finished answer of a chat, so that later turns can replay them to the model. */
export function createChatContext(folder: string) {
  const chatFolder = (chatId: string) => join(folder, checked(chatId, "bad chat id"))
  // A wrong message id is reported before a wrong chat id.
  const fileOf = (chatId: string, msgId: string) => {
    const name = `${checked(msgId, "bad message id")}.json`
    return join(chatFolder(chatId), name)
  }

  return {
    async put(chatId: string, msgId: string, messages: unknown): Promise<true> {
      if (!Array.isArray(messages)) throw new Error("messages must be an array")
      await writeAtomic(fileOf(chatId, msgId), JSON.stringify(messages))
      return true
    },

    /** The stored texts by message id; what cannot be read is absent. */
    async get(chatId: string, msgIds: unknown): Promise<Record<string, string>> {
      if (!Array.isArray(msgIds)) return {}
      const read = async (id: string) => [id, await readFile(fileOf(chatId, id), "utf8")] as const
      const results = await Promise.allSettled(msgIds.map(read))
      return Object.fromEntries(results.flatMap((result) => (result.status === "fulfilled" ? [result.value] : [])))
    },

    /** Without a message id everything of the chat goes. */
    async drop(chatId: string, msgId?: string | null): Promise<true> {
      const path = msgId ? fileOf(chatId, msgId) : chatFolder(chatId)
      await rm(path, { recursive: true, force: true })
      return true
    },
  }
}

function checked(id: unknown, refusal: string): string {
  if (typeof id !== "string" || !SAFE_ID.test(id)) throw new Error(refusal)
  return id
}
