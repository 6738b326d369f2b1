import { existsSync, readFileSync } from "node:fs"
import { isMissing, setAside } from "../files/jsonFile.ts"
import { writeAtomicSync } from "../files/writeAtomic.ts"

/** A small JSON file that holds credentials: only its user may read it, and nothing in it is ever lost unseen. */
export interface OwnerFile<T> {
  readonly path: string
  /** What cannot be read counts as empty here, and is kept from being written over. */
  read(): T
  /** Throws the reason when the file could not be replaced. */
  write(content: T): void
}

interface FileForm<T> {
  /** For `null` and for JSON of another form, which then is replaced by the next change, this is the empty content. */
  decode(json: unknown): T
  encode(content: T): unknown
}

export function ownerFile<T>(pathOf: () => string, { decode, encode }: FileForm<T>): OwnerFile<T> {
  let unread: unknown = null

  function readJson(path: string): unknown {
    unread = null
    let text: string
    try {
      text = readFileSync(path, "utf8")
    } catch (error) {
      if (!isMissing(error)) unread = error
      return null
    }
    try {
      return JSON.parse(text)
    } catch (error) {
      setAside(path)
      if (existsSync(path)) unread = error
      return null
    }
  }

  return {
    get path() {
      return pathOf()
    },
    read: () => decode(readJson(pathOf())),
    write(content) {
      if (unread) throw unread
      writeAtomicSync(pathOf(), JSON.stringify(encode(content), null, 2), { mode: 0o600 })
    },
  }
}
