import type { Stats } from "node:fs"
import { type FileHandle, open, rename } from "node:fs/promises"
import { dirname, join } from "node:path"
import { copyAttributes } from "./copyAttributes.ts"
import { withTemporary, writeInPlace } from "./unfinishedWrites.ts"

let temporaryCount = 0

interface FilePlace {
  /** Where others find the file. No links lie on the way. */
  readonly path: string
  /** A way to it that nobody can change meanwhile. */
  readonly place: string
  /** The rights of a new file. */
  readonly mode: number
  /** Throws when a new file did not come to lie where its path says. */
  check(file: FileHandle, path: string): Promise<void>
  /** Throws when the new content was made from an older one. Asked at the last moment. */
  mustBeAsRead(): Promise<void>
}

/**
 * Gives a user's file new content, or makes it. Whatever happens meanwhile, its name leads to the whole old content or to
 * the whole new one, and the file keeps its rights, its owner and its other names. `old` is the file as it is, open for
 * writing.
 */
export async function replaceFile(file: FilePlace, content: Uint8Array, old: FileHandle | undefined): Promise<void> {
  const hasOtherNames = old && (await old.stat()).nlink > 1
  if (!hasOtherNames && (await takePlace(file, content, old))) return
  await file.mustBeAsRead()
  await writeInPlace(file.path, old!, content)
}

/** Writes a new file and puts it into the old one's place. False when that cannot be, or would change whose it is. */
async function takePlace(
  { path, place, mode, check, mustBeAsRead }: FilePlace,
  content: Uint8Array,
  old: FileHandle | undefined,
): Promise<boolean> {
  const name = `.pelmora-${process.pid}-${temporaryCount++}.tmp`
  const [temporary, temporaryPath] = [join(dirname(place), name), join(dirname(path), name)]
  return withTemporary(temporaryPath, async () => {
    try {
      {
        const rights = await old?.stat()
        await using file = await open(temporary, "wx", rights ? rights.mode & 0o777 : mode)
        await check(file, temporaryPath)
        if (rights && !(await takeRights(file, rights))) return false
        const copying = rights && copyAttributes(place, temporary)
        // It would make the file anew, were that removed before it has ended.
        await file.writeFile(content).finally(() => copying)
        // Some file systems write the new name long before the content: after a power cut the file would be empty.
        await file.sync()
      }
      await mustBeAsRead()
      await rename(temporary, place)
      return true
    } catch (error) {
      // A folder that takes no new files, or a file that is a mount of its own, leaves the file itself to be written.
      if (old && ["EACCES", "EPERM", "EROFS", "EBUSY", "EXDEV"].includes(codeOf(error))) return false
      throw error
    }
  })
}

/** False when this user may not give the file to the old one's owner. */
async function takeRights(file: FileHandle, { uid, gid, mode }: Stats): Promise<boolean> {
  const found = await file.stat()
  if (found.uid !== uid || found.gid !== gid) await file.chown(uid, gid).catch(() => {})
  if (found.mode !== mode) await file.chmod(mode & 0o7777).catch(() => {})
  const now = await file.stat()
  return now.uid === uid && now.gid === gid && now.mode === mode
}

const codeOf = (error: unknown): string => (error as NodeJS.ErrnoException).code ?? ""
