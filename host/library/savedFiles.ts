import { createHash } from "node:crypto"
import { readFile, rm } from "node:fs/promises"
import { join } from "node:path"
import { listOf, parseJson, recordOf, textOf } from "../../common/json.ts"
import { writeAtomic } from "../files/writeAtomic.ts"

/** What a file held when it was last saved as a document. From there both may have gone on. */
export interface SavedFile {
  /** Absolute. */
  readonly path: string
  readonly chatId?: string | undefined
  /** Of the bytes that the document got. */
  readonly version: string
  /** Its words, by which changes can be told; "" when it has none. */
  readonly text: string
}

export interface SavedFiles {
  /** Of this file, or else the latest of the chat. */
  find(docId: string, path: string, chatId: string | undefined): Promise<SavedFile | undefined>
  note(docId: string, file: SavedFile): Promise<void>
  drop(docId: string): Promise<void>
}

const MAX_FILES = 8

const digestOf = (content: string | Uint8Array): string => createHash("sha256").update(content).digest("hex")
export const versionOf = (content: string | Uint8Array): string => digestOf(content).slice(0, 16)

export function createSavedFiles(folder: string): SavedFiles {
  const recordFile = (docId: string) => join(folder, `${digestOf(docId)}.json`)
  /** The latest one last. */
  async function list(docId: string): Promise<SavedFile[]> {
    const stored = await readFile(recordFile(docId), "utf8").catch(() => "")
    return listOf(parseJson(stored)).map((entry) => {
      const { path, chatId, version, text } = recordOf(entry)
      return { path: textOf(path), chatId: textOf(chatId), version: textOf(version), text: textOf(text) }
    })
  }
  return {
    async find(docId, path, chatId) {
      const files = await list(docId)
      return files.find((file) => file.path === path) ?? files.findLast((file) => chatId && file.chatId === chatId)
    },
    async note(docId, file) {
      const others = (await list(docId)).filter(({ path }) => path !== file.path)
      await writeAtomic(recordFile(docId), JSON.stringify([...others, file].slice(-MAX_FILES)))
    },
    drop: (docId) => rm(recordFile(docId), { force: true }),
  }
}
