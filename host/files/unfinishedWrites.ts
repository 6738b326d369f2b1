import { type FileHandle, mkdir, open, readdir, readFile, rm, stat, writeFile } from "node:fs/promises"
import { join } from "node:path"
import { setTimeout as wait } from "node:timers/promises"
import { recordOf, textOf } from "../../common/json.ts"
import { isRunning } from "./presence.ts"

// What the host is writing into folders of the user. Were it ended in the middle, the next start would find a note of what
// to remove there, or to bring to its end.

/** A drive that has not come back by then will hardly do so. */
const KEPT_MS = 30 * 86_400_000
/** A write that is nearly done may end before the application does. */
const LAST_MOMENT_MS = 2_000

let notes: string | undefined
let noteCount = 0
const running = new Map<string, Promise<unknown>>()

export function keepNotesIn(folder: string): void {
  notes = folder
}

/** For a file that takes the place of another one once it is whole. Afterwards it is gone, renamed or removed. */
export async function withTemporary<T>(temporary: string, write: () => Promise<T>): Promise<T> {
  const note = await addNote({ temporary })
  const writing = write()
  running.set(temporary, writing)
  try {
    return await writing
  } finally {
    running.delete(temporary)
    // What cannot be removed now is removed at the next start.
    await rm(temporary, { force: true }).then(note.remove, () => {})
  }
}

/** For a file that no other one may take the place of: both contents are kept elsewhere until it holds the new one. */
export async function writeInPlace(path: string, file: FileHandle, content: Uint8Array): Promise<void> {
  const before = Buffer.alloc((await file.stat()).size)
  await file.read(before, 0, before.length, 0)
  const note = await addNote({ path }, { before, after: content })
  try {
    // What takes up more room goes first: where there is none, the old content is still whole.
    await writePart(file, content, Math.min(before.length, content.length), content.length)
  } catch (error) {
    await file.truncate(before.length)
    await note.remove()
    throw error
  }
  await writePart(file, content, 0, Math.min(before.length, content.length))
  await file.truncate(content.length)
  await note.remove()
}

/** Writes the bytes from `start` up to `end` to the same place in the file. */
async function writePart(file: FileHandle, content: Uint8Array, start: number, end: number): Promise<void> {
  for (let at = start; at < end; ) at += (await file.write(content, at, end - at, at)).bytesWritten
}

/** When the application quits: nothing half written stays in the user's folders. */
export async function endWrites(): Promise<void> {
  await Promise.race([Promise.allSettled(running.values()), wait(LAST_MOMENT_MS, undefined, { ref: false })])
  // Whoever still writes finds nothing to put into the old file's place.
  await Promise.all([...running.keys()].map((temporary) => rm(temporary, { force: true })))
}

/** Does what earlier runs have left to do. */
export async function finishWrites(): Promise<void> {
  if (!notes) return
  for (const name of await readdir(notes).catch(() => [])) {
    const [, id, writer] = /^((\d+)-\d+)\.json$/.exec(name) ?? []
    if (!id || isRunning(Number(writer))) continue
    const note = noteAt(notes, id)
    try {
      const { temporary, path } = recordOf(JSON.parse(await readFile(note.file, "utf8")))
      if (textOf(temporary)) await rm(textOf(temporary), { force: true })
      else await finishInPlace(textOf(path), await readFile(note.before), await readFile(note.after))
      await note.remove()
    } catch {
      // The drive may be away.
      if (Date.now() - (await stat(note.file)).mtimeMs > KEPT_MS) await note.remove()
    }
  }
}

async function finishInPlace(path: string, before: Buffer, after: Buffer): Promise<void> {
  await using file = await open(path, "r+")
  if (!isPartOfEach(await file.readFile(), before, after)) return
  await writePart(file, after, 0, after.length)
  await file.truncate(after.length)
}

/** Whether the write was interrupted in the middle, and nobody has changed the file since. */
function isPartOfEach(found: Buffer, before: Buffer, after: Buffer): boolean {
  if (found.equals(before) || found.length < Math.min(before.length, after.length)) return false
  for (let at = 0; at < found.length; at++) if (found[at] !== before[at] && found[at] !== after[at]) return false
  return true
}

// ---- notes ----

async function addNote(about: { readonly temporary: string } | { readonly path: string }, contents?: Contents) {
  if (!notes) return { remove: async () => {} }
  const note = noteAt(notes, `${process.pid}-${noteCount++}`)
  await mkdir(notes, { recursive: true })
  if (contents) {
    await writeFile(note.before, contents.before)
    await writeFile(note.after, contents.after)
  }
  // Last, since it says that the others are whole.
  await writeFile(note.file, JSON.stringify(about))
  return contents ? note : { remove: () => rm(note.file, { force: true }) }
}

interface Contents {
  readonly before: Uint8Array
  readonly after: Uint8Array
}

function noteAt(folder: string, id: string) {
  const [file, before, after] = [`${id}.json`, `${id}.before`, `${id}.after`].map((name) => join(folder, name))
  const paths = { file: file!, before: before!, after: after! }
  const remove = async () => {
    for (const path of Object.values(paths)) await rm(path, { force: true })
  }
  return { ...paths, remove }
}
