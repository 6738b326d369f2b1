import { statSync } from "node:fs"
import { isRecord, type JsonRecord, listOf } from "../../common/json.ts"
import { readJson } from "./jsonFile.ts"
import { replaceFile } from "./replaceFile.ts"

interface ChatHead {
  /** The chat without its messages and artifacts, which make nearly all of its length. */
  readonly head: JsonRecord
  /** Its last message may ask the user something. A list shows that, and only the whole chat tells. */
  readonly mayAsk: boolean
}

interface KnownFile extends ChatHead {
  readonly size: number
  readonly modifiedAt: number
}

/**
 * Answers what lists show of chats, by their files. A start would have to read thousands of messages for it, so it is
 * kept from one start to the next. A file that has changed since is read again: losing this record costs only time.
 */
export function createChatHeads(recordFile: string, read: (path: string) => Promise<JsonRecord | null>) {
  const stored = readJson<unknown>(recordFile, {})
  const known = (isRecord(stored) ? stored : {}) as Readonly<Record<string, KnownFile | undefined>>
  const current: Record<string, KnownFile> = {}
  let isOutdated = false

  return {
    /** Null for a file that holds no chat. */
    async find(path: string): Promise<ChatHead | null> {
      const file = statSync(path, { throwIfNoEntry: false })
      if (!file) return null
      const { size, mtimeMs: modifiedAt } = file
      let found = known[path]
      if (found?.size !== size || found.modifiedAt !== modifiedAt) {
        isOutdated = true
        const chat = await read(path)
        if (typeof chat?.id !== "string") return null
        const { messages, artifacts: _, ...head } = chat
        const mayAsk = JSON.stringify(listOf(messages).at(-1) ?? "").includes('"kind":"question"')
        found = { size, modifiedAt, head, mayAsk }
      }
      current[path] = found
      return found
    },
    /** For the next start. */
    async keep(): Promise<void> {
      if (isOutdated) await replaceFile(recordFile, JSON.stringify(current))
    },
  }
}
