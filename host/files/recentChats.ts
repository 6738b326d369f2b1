import { statSync } from "node:fs"
import { join } from "node:path"
import type { Chat } from "../../common/records/chat.ts"
import { fileNameFor, readChatFile } from "./chatFiles.ts"
import { writeAtomicSync } from "./writeAtomic.ts"

const KEPT = 6

export interface ChatVersion {
  readonly chat: Chat
  /** Tells this content of the file from every other. */
  readonly stamp: string
}

/**
 * The chat files, with the content of those that were read or written last: a message in a long chat, or a word of its
 * answer, costs neither reading the chat nor making the text of all its other messages.
 */
export class RecentChats {
  readonly #folder: string
  readonly #recent = new Map<string, ChatVersion>()
  readonly #texts = new WeakMap<object, string>()

  constructor(folder: string) {
    this.#folder = folder
  }

  stampOf(name: string): string | null {
    return stampOf(join(this.#folder, name))
  }

  /** Null when there is no file, or none that holds a chat. */
  read(name: string): ChatVersion | null {
    const stamp = this.stampOf(name)
    if (stamp === null) return null
    const known = this.#recent.get(name)
    if (known?.stamp === stamp) return this.#keep(name, known)
    const chat = readChatFile(join(this.#folder, name))
    return chat && this.#keep(name, { chat, stamp })
  }

  /** The latest content that this instance has seen, which the file may not have any more. */
  latest(name: string): ChatVersion | undefined {
    return this.#recent.get(name)
  }

  /** Answers the stamp of the new content. */
  write(chat: Chat, name = fileNameFor(chat.id)): string {
    writeAtomicSync(join(this.#folder, name), this.#textOf(chat))
    const stamp = this.stampOf(name) ?? ""
    this.#keep(name, { chat, stamp })
    return stamp
  }

  #keep(name: string, version: ChatVersion): ChatVersion {
    this.#recent.delete(name)
    this.#recent.set(name, version)
    if (this.#recent.size > KEPT) this.#recent.delete(this.#recent.keys().next().value!)
    return version
  }

  #textOf(chat: Chat): string {
    const { messages, ...rest } = chat
    if (!Array.isArray(messages)) return JSON.stringify(chat)
    const texts = messages.map((message) => {
      const text = this.#texts.get(message) ?? JSON.stringify(message)
      this.#texts.set(message, text)
      return text
    })
    return `${JSON.stringify(rest).slice(0, -1)},"messages":[${texts.join(",")}]}`
  }
}

/** Every write makes a new file, so this differs after each. Null when there is none. */
export function stampOf(path: string): string | null {
  const found = statSync(path, { throwIfNoEntry: false })
  return found ? `${found.ino} ${found.mtimeMs} ${found.size}` : null
}
