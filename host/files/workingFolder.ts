import { constants } from "node:fs"
import { type FileHandle, mkdir, mkdtemp, open, readlink, rm, stat, writeFile } from "node:fs/promises"
import { tmpdir } from "node:os"
import { basename, dirname, join } from "node:path"
import { escapes, insideRoot, realPlace, safe } from "./guards.ts"

const { O_CREAT, O_DIRECTORY = 0, O_EXCL, O_NOFOLLOW = 0, O_NONBLOCK = 0, O_RDONLY, O_RDWR } = constants

// Linux reaches what lies in an open folder through that folder itself, whatever its path leads to by then.
const canHoldFolders = process.platform === "linux"

/**
 * The files that the tools of one call may reach, by their path arguments. Without `allowOutside` nothing outside the
 * folder is ever opened, not even when somebody puts a link in the place of a folder between the check and the opening.
 * Failures name a path as the caller gave it.
 */
export class WorkingFolder {
  readonly root: string
  readonly allowOutside: boolean

  constructor(root: string, allowOutside: boolean) {
    this.root = root
    this.allowOutside = allowOutside
  }

  /** The absolute path of a path argument. */
  path(given?: string): string {
    return safe(this.root, given, this.allowOutside)
  }

  /** For reading. Whoever opens it closes it. `kind` is what a missing file is called. */
  openFile(given: string, kind = "File"): Promise<FileHandle> {
    // A pipe would be waited for without end, so it is opened without waiting and then refused.
    return naming(given, kind, async () => ordinary(await this.#open(this.path(given), O_RDONLY | O_NONBLOCK), given))
  }

  async readFile(given: string, kind?: string): Promise<Buffer> {
    await using file = await this.openFile(given, kind)
    return await file.readFile()
  }

  /**
   * For libraries and programs that open a file by its path. Where the folder may not be left they get a copy, since
   * the path could lead elsewhere by the time they open it.
   */
  async withFile<T>(given: string, use: (path: string) => Promise<T>, kind?: string): Promise<T> {
    if (this.allowOutside) {
      await (await this.openFile(given, kind)).close()
      return use(this.path(given))
    }
    const content = await this.readFile(given, kind)
    const copies = await mkdtemp(join(tmpdir(), "pelmora-"))
    try {
      const copy = join(copies, basename(given))
      await writeFile(copy, content)
      return await use(copy)
    } finally {
      await rm(copies, { recursive: true, force: true })
    }
  }

  /** Replaces the content in place, so that rights, links and watchers of the file stay. Makes missing folders. */
  writeFile(given: string, content: Uint8Array): Promise<void> {
    return naming(given, "File", async () => {
      if (given.endsWith("/")) throw new Error(`${given} is the name of a folder, not of a file.`)
      const path = this.path(given)
      await this.#makeFolder(dirname(path))
      await using file = await ordinary(await this.#openOrCreate(path, given), given)
      const { size } = await file.stat()
      try {
        // What takes up more room goes first: where there is none, the old content is still whole.
        await writePart(file, content, Math.min(size, content.length), content.length)
      } catch (error) {
        await file.truncate(size)
        throw error
      }
      await writePart(file, content, 0, Math.min(size, content.length))
      await file.truncate(content.length)
    })
  }

  /** With its parents. */
  makeFolder(given: string): Promise<void> {
    return naming(given, "Folder", () => this.#makeFolder(this.path(given)))
  }

  /** Hands over a path of the folder that stays the same folder until `use` has settled. */
  inFolder<T>(given: string | undefined, use: (folder: string) => Promise<T>): Promise<T> {
    return naming(given || ".", "Folder", async () => {
      const path = this.path(given)
      if (!(await stat(path)).isDirectory()) throw new Error(`${given} is not a folder.`)
      return this.#inFolder(path, use)
    })
  }

  async #inFolder<T>(path: string, use: (folder: string) => Promise<T>): Promise<T> {
    if (this.allowOutside) return use(path)
    if (!canHoldFolders) return use(this.#realPlaceInside(path))
    await using folder = await open(path, O_RDONLY | O_DIRECTORY)
    const held = `/proc/self/fd/${folder.fd}`
    if (!insideRoot(realPlace(this.root), await readlink(held))) throw escapes(path)
    return await use(held)
  }

  async #makeFolder(path: string): Promise<void> {
    const found = await stat(path).catch(() => undefined)
    if (found?.isDirectory()) return
    if (found) throw new Error(`${basename(path)} is a file, not a folder.`)
    await this.#makeFolder(dirname(path))
    await this.#inFolder(dirname(path), (parent) => mkdir(join(parent, basename(path))).catch(unlessThere))
  }

  async #openOrCreate(path: string, given: string): Promise<FileHandle> {
    const unless = (code: string) => (error: unknown) => {
      if (codeOf(error) !== code) throw error
    }
    const file =
      (await this.#open(path, O_RDWR | O_NONBLOCK).catch(unless("ENOENT"))) ??
      (await this.#open(path, O_RDWR | O_CREAT | O_EXCL).catch(unless("EEXIST"))) ??
      // Another call may have made it in between.
      (await this.#open(path, O_RDWR | O_NONBLOCK).catch(unless("ENOENT")))
    if (!file) throw new Error(`${given} is a link that leads nowhere.`)
    return file
  }

  async #open(path: string, flags: number): Promise<FileHandle> {
    if (this.allowOutside) return open(path, flags, 0o666)
    const real = this.#realPlaceInside(path)
    return this.#inFolder(dirname(real), async (folder) => {
      const file = await open(join(folder, basename(real)), flags | O_NOFOLLOW, 0o666)
      if (canHoldFolders || (await isAt(file, real))) return file
      await file.close()
      throw escapes(path)
    })
  }

  #realPlaceInside(path: string): string {
    const real = realPlace(path)
    if (!insideRoot(realPlace(this.root), real)) throw escapes(path)
    return real
  }
}

/** Writes the bytes from `start` up to `end` to the same place in the file. */
async function writePart(file: FileHandle, content: Uint8Array, start: number, end: number): Promise<void> {
  for (let at = start; at < end; ) at += (await file.write(content, at, end - at, at)).bytesWritten
}

/** Whether the file that was opened is the one that lies at a path without links. */
async function isAt(file: FileHandle, path: string): Promise<boolean> {
  if (realPlace(path) !== path) return false
  const [opened, found] = await Promise.all([file.stat(), stat(path)])
  return opened.ino === found.ino && opened.dev === found.dev
}

async function ordinary(file: FileHandle, given: string): Promise<FileHandle> {
  const found = await file.stat()
  if (found.isFile()) return file
  await file.close()
  throw new Error(found.isDirectory() ? `${given} is a folder.` : `${given} is not a file.`)
}

/** Words the system's failures, which would name paths that the caller has never seen. */
async function naming<T>(given: string, kind: string, act: () => Promise<T>): Promise<T> {
  try {
    return await act()
  } catch (error) {
    switch (codeOf(error)) {
      case "ENOENT":
      case "ENOTDIR":
        throw new Error(`${kind} not found: ${given}`)
      case "EISDIR":
        throw new Error(`${given} is a folder.`)
      case "EACCES":
      case "EPERM":
      case "EROFS":
        throw new Error(`This computer does not allow it: ${given}`)
      case "ELOOP":
        throw escapes(given)
      case "ENOSPC":
        throw new Error(`The disk is full, so ${given} could not be written.`)
      default:
        throw error
    }
  }
}

function unlessThere(error: unknown): void {
  if (codeOf(error) !== "EEXIST") throw error
}

const codeOf = (error: unknown): string | undefined => (error as NodeJS.ErrnoException).code
