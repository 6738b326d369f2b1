import { mkdirSync, renameSync, rmSync, writeFileSync } from "node:fs"
import { mkdir, rename, rm, writeFile } from "node:fs/promises"
import { dirname } from "node:path"

export interface ReplaceOptions {
  /** Access rights of the new file, such as 0o600 for the user alone. */
  readonly mode?: number
}

let temporaryCount = 0

// Two instances may share a folder, and two writes of one file may overlap.
const temporaryName = (path: string) => `${path}.${process.pid}-${temporaryCount++}.tmp`

/**
 * Writes a whole file so that a reader, a crash or a full disk sees the old content or the new one and never half of
 * it. Makes the folder when it is missing; throws when the file could not be written.
 */
export function replaceFileSync(path: string, content: string | Uint8Array, options: ReplaceOptions = {}): void {
  const temporary = temporaryName(path)
  try {
    mkdirSync(dirname(path), { recursive: true })
    writeFileSync(temporary, content, options)
    renameSync(temporary, path)
  } catch (error) {
    rmSync(temporary, { force: true })
    throw error
  }
}

/** The same without holding up the host; for files that may be large. */
export async function replaceFile(
  path: string,
  content: string | Uint8Array,
  options: ReplaceOptions = {},
): Promise<void> {
  const temporary = temporaryName(path)
  try {
    await mkdir(dirname(path), { recursive: true })
    await writeFile(temporary, content, options)
    await rename(temporary, path)
  } catch (error) {
    await rm(temporary, { force: true })
    throw error
  }
}
