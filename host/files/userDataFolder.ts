import { chmodSync, mkdirSync, rmSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { isMissing } from "./jsonFile.ts"
import { NOT_WRITABLE, saveFailure } from "./saveFailure.ts"

/** On a disk with less room the browser neither opens a window nor ends. */
const TRIAL_BYTES = 256 * 1024

/** Makes the folder, for its user alone. Answers why nothing can be kept in it; null when all is well. */
export function prepareUserData(folder: string): string | null {
  const trial = join(folder, `trial.${process.pid}.tmp`)
  try {
    mkdirSync(folder, { recursive: true, mode: 0o700 })
    writeFileSync(trial, Buffer.alloc(TRIAL_BYTES))
  } catch (error) {
    // So Node reports a folder that it could not make on a read-only disk.
    return isMissing(error) ? NOT_WRITABLE : saveFailure(error)
  } finally {
    unlessRefused(() => rmSync(trial))
    // Older versions left it open to everybody. Some disks know no such rights.
    unlessRefused(() => chmodSync(folder, 0o700))
  }
  return null
}

function unlessRefused(change: () => void): void {
  try {
    change()
  } catch {}
}
