import { mkdirSync, readdirSync, readFileSync, rmSync } from "node:fs"
import { join } from "node:path"
import { isRecord, parseJson, textOf } from "../../common/json.ts"
import { isMissing, setAside } from "../files/jsonFile.ts"
import { writeAtomicSync } from "../files/writeAtomic.ts"

interface Identified {
  readonly id: string
}

/** A folder with one JSON file a record, which people may also copy, edit and break. */
export function createRecordFolder<T extends Identified>(
  folder: () => string,
  maxNameLength: number,
  /** Whether the rest of a record with an id has the form that everybody relies on. */
  isWhole: (record: Readonly<Record<string, unknown>>) => boolean,
) {
  const place = (id: unknown) => join(folder(), `${safeFileName(id, maxNameLength)}.json`)

  /** Null when there is no such record, or when it is damaged. */
  function read(file: string): T | null {
    try {
      const record = parseJson(readFileSync(file, "utf8"))
      return isRecord(record) && textOf(record.id) && isWhole(record) ? (record as unknown as T) : null
    } catch {
      return null
    }
  }

  return {
    /** A damaged file is passed over and stays as it is. */
    readAll(): readonly T[] {
      try {
        mkdirSync(folder(), { recursive: true })
        const names = readdirSync(folder()).filter((name) => /\.json$/i.test(name))
        return names.flatMap((name) => read(join(folder(), name)) ?? [])
      } catch {
        return []
      }
    },
    readOne: (id: string): T | null => read(place(id)),
    /** Answers the record as it was stored; throws when it could not be. */
    writeOne(record: T): T {
      const file = place(record.id)
      if (!read(file)) setAside(file)
      const text = JSON.stringify(record, null, 2)
      writeAtomicSync(file, text)
      return JSON.parse(text)
    },
    /** Throws when the file is still there. */
    remove(id: string): void {
      try {
        rmSync(place(id))
      } catch (error) {
        if (!isMissing(error)) throw error
      }
    },
  }
}

/** An id as a file name, which cannot lead out of the folder. */
export const safeFileName = (id: unknown, maxLength: number): string =>
  String(id ?? "")
    .replace(/[^\w.-]/g, "_")
    .slice(0, maxLength)
