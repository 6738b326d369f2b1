import { readFileSync } from "node:fs"
import { listOf, parseJson } from "../../common/json.ts"
import { stampOf } from "./recentChats.ts"
import { writeAtomicSync } from "./writeAtomic.ts"

/** More than one deletion can name. */
const MAX_NAMES = 100_000

/**
 * The files of chats that a user has deleted, for the other windows on the folder. A file that is merely not there was
 * taken away by something else, such as a disk that has gone or a virus scanner, and is written again.
 */
export class DeletedChats {
  readonly #file: string
  #names: ReadonlySet<string> = new Set()
  #stamp: string | null = null

  constructor(file: string) {
    this.#file = file
  }

  has(name: string): boolean {
    const stamp = stampOf(this.#file)
    if (stamp !== this.#stamp) {
      this.#stamp = stamp
      this.#names = new Set(this.#read())
    }
    return this.#names.has(name)
  }

  add(names: readonly string[]): void {
    if (names.length > 0) this.#write([...this.#read().filter((name) => !names.includes(name)), ...names])
  }

  /** The chat is there again, as when another computer has gone on with it. */
  drop(name: string): void {
    if (this.has(name)) this.#write(this.#read().filter((other) => other !== name))
  }

  #read(): readonly string[] {
    try {
      return listOf(parseJson(readFileSync(this.#file, "utf8"))).filter((name) => typeof name === "string")
    } catch {
      return []
    }
  }

  #write(names: readonly string[]): void {
    writeAtomicSync(this.#file, JSON.stringify(names.slice(-MAX_NAMES)))
  }
}
