import { existsSync } from "node:fs"
import { rename, rm } from "node:fs/promises"
import { basename, join } from "node:path"

/**
 * Puts a document's file into the computer's bin, from where its user can take it back; where there is none, it is
 * erased. It goes there from `folder`, which the user knows, since "Restore" brings a file back to where it was.
 */
export async function toBin(file: string, name: string, folder: string): Promise<void> {
  const place = join(folder, existsSync(join(folder, name)) ? basename(file) : name)
  const from = await rename(file, place).then(
    () => place,
    () => file, // on another disk
  )
  try {
    const { default: trash } = await import("trash")
    await trash(from, { glob: false })
  } catch {
    await rm(from, { force: true })
  }
}
