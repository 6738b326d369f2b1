import { closeSync, constants, mkdirSync, openSync, renameSync, rmSync, writeFileSync } from "node:fs"
import { chmod, copyFile, mkdir, open, rename, rm, writeFile } from "node:fs/promises"
import { dirname } from "node:path"
import { DISK_FULL, isDiskFull } from "./saveFailure.ts"

export interface ReplaceOptions {
  /** Access rights of the new file, such as 0o600 for the user alone. */
  readonly mode?: number
}

let temporaryCount = 0

// Two instances may share a folder, and two writes of one file may overlap.
const temporaryName = (path: string) => `${path}.${process.pid}-${temporaryCount++}.tmp`

/**
 * Writes a whole file so that a reader, a crash or a full disk sees the old content or the new one and never half of
 * it. Makes the folder when it is missing; throws when the file could not be written. The disk follows a moment later.
 */
export function writeAtomicSync(path: string, content: string | Uint8Array, options: ReplaceOptions = {}): void {
  writePiecesSync(path, [content], options)
}

/** The same for what is too much to hold at once: each piece is asked for when the one before is written. */
export function writePiecesSync(
  path: string,
  pieces: Iterable<string | Uint8Array>,
  { mode = 0o666 }: ReplaceOptions = {},
): void {
  const temporary = temporaryName(path)
  try {
    mkdirSync(dirname(path), { recursive: true })
    const file = openSync(temporary, "w", mode)
    try {
      for (const piece of pieces) writeFileSync(file, piece)
    } finally {
      closeSync(file)
    }
    renameSync(temporary, path)
  } catch (error) {
    rmSync(temporary, { force: true })
    throw inPlainWords(error)
  }
  unflushed.add(path)
  flushing ??= flushAll()
}

const unflushed = new Set<string>()
let flushing: Promise<void> | undefined

/** Some file systems write the new name long before the content: after a power cut the file would be empty. */
async function flushAll(): Promise<void> {
  for (const path of unflushed) {
    unflushed.delete(path)
    // It may have been replaced or removed by now.
    await flush(path).catch(() => {})
  }
  flushing = undefined
}

async function flush(path: string): Promise<void> {
  await using file = await open(path, "r+")
  await file.sync()
}

/** Settles when the disk has all that was written up to now. */
export const writtenToDisk = async (): Promise<void> => flushing

/** The same without holding up the host, for files that may be large. It waits for the disk, so a power cut is safe too. */
export function writeAtomic(path: string, content: string | Uint8Array, options: ReplaceOptions = {}): Promise<void> {
  return replaceBy(path, (temporary) => writeFile(temporary, content, { ...options, flush: true }))
}

/** The same with the content of another file. */
export function replaceByCopy(path: string, source: string): Promise<void> {
  return replaceBy(path, async (temporary) => {
    await copyFile(source, temporary, constants.COPYFILE_FICLONE)
    await chmod(temporary, 0o644) // a copy of a file that was only for reading can be written
    await flush(temporary)
  })
}

async function replaceBy(path: string, write: (temporary: string) => Promise<void>): Promise<void> {
  const temporary = temporaryName(path)
  try {
    await mkdir(dirname(path), { recursive: true })
    await write(temporary)
    await rename(temporary, path)
  } catch (error) {
    await rm(temporary, { force: true })
    throw inPlainWords(error)
  }
}

/** Whoever saves shows the message to the user, or to a model. */
const inPlainWords = (error: unknown): unknown =>
  isDiskFull(error) ? Object.assign(new Error(DISK_FULL, { cause: error }), { code: "ENOSPC" }) : error
