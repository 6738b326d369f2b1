import { mkdir, readdir, readFile, rm, stat, utimes, writeFile } from "node:fs/promises"
import { join } from "node:path"
import { extensionOf } from "../../common/fileKinds.ts"
import type { LibraryEntry, LibraryVersion } from "../../common/records/library.ts"
import { isMissing } from "../files/jsonFile.ts"
import { writeAtomic } from "../files/writeAtomic.ts"

const VERSIONS_KEEP = 25
const CLOUD_VERSION_EVERY_MS = 10 * 60_000
const MAX_VERSION_BYTES = 40 * 1024 * 1024
const ID_RE = /^[\w.-]{1,80}$/
const VERSION_RE = /^(\d+)(\.(?:html|md|pdf|docx))$/

/**
 * Earlier contents of the Library's documents. Beside them lies a mirror of each document's content as it was last seen:
 * when the document differs from it, whoever wrote the change, the mirror's content becomes a restore point.
 *
 * The operations of one document must not overlap.
 */
export interface LibraryVersions {
  /**
   * Notes a change of the document. Never fails: nothing else may depend on it. What comes from the cloud makes a restore
   * point every ten minutes only, since it comes at each pause while people write together; what was made here between
   * becomes one all the same.
   */
  snapshotIfChanged(entry: LibraryEntry, isFromCloud?: boolean): Promise<void>
  /** The same, but trusts size and time of the file, so that a whole Library is looked through quickly. */
  snapshotIfTouched(entry: LibraryEntry): Promise<void>
  /** Until the answer's end, which is handed back, the first change alone makes a restore point: the text from before. */
  beginAnswer(entry: LibraryEntry): Promise<() => Promise<void>>
  /** Notes the content that a document has now. Answers whether it becomes a restore point when it is replaced. */
  willKeep(entry: LibraryEntry): Promise<boolean>
  /** Newest first. */
  list(docId: string): Promise<LibraryVersion[]>
  /** Null for a name that no restore point of the document can have. The file need not exist. */
  versionFilePath(docId: string, version: string): string | null
  /** Puts the content back and answers its size. What it replaces becomes a restore point. */
  restore(entry: LibraryEntry, version: string): Promise<number>
  removeAll(docId: string): Promise<void>
}

export function createLibraryVersions(
  folder: string,
  liveFileOf: (entry: LibraryEntry) => string | null,
): LibraryVersions {
  const folderOf = (docId: string) => (ID_RE.test(docId) && !/^\.\.?$/.test(docId) ? join(folder, docId) : null)

  function versionFilePath(docId: string, version: string): string | null {
    const own = folderOf(docId)
    return own && VERSION_RE.test(version) ? join(own, version) : null
  }

  /** By documents whose last change came from the cloud: when such a change last made a restore point. */
  const cloudVersionAt = new Map<string, number>()

  /** How many answers work on a document, and the documents whose text from before the newest one is kept already. */
  const answers = new Map<string, number>()
  const keptForAnswer = new Set<string>()

  function makesVersion(docId: string, isFromCloud: boolean): boolean {
    const now = Date.now()
    if (isFromCloud) {
      if (now - (cloudVersionAt.get(docId) ?? 0) < CLOUD_VERSION_EVERY_MS) return false
      cloudVersionAt.set(docId, now)
      return true
    }
    cloudVersionAt.delete(docId)
    if (answers.has(docId) && keptForAnswer.has(docId)) return false
    keptForAnswer.add(docId)
    return true
  }

  async function snapshot(entry: LibraryEntry, isFromCloud = false): Promise<void> {
    const [own, live, extension] = [folderOf(entry.id), liveFileOf(entry), versionExtension(entry.file)]
    if (!own || !live || !extension) return
    const { size, atime, mtime } = await stat(live)
    if (size > MAX_VERSION_BYTES) return
    const mirror = join(own, "mirror.bin")
    const [now, before] = await Promise.all([readFile(live), readFile(mirror).catch(nullIfMissing)])
    if (!before?.equals(now)) {
      if (before && makesVersion(entry.id, isFromCloud)) await keep(own, extension, before)
      await writeAtomic(mirror, now)
      await dropOldest(own)
    }
    await utimes(mirror, atime, mtime)
  }

  async function isUntouched(entry: LibraryEntry): Promise<boolean> {
    const [own, live] = [folderOf(entry.id), liveFileOf(entry)]
    if (!own || !live) return false
    const [file, mirror] = await Promise.all([stat(live), stat(join(own, "mirror.bin"))])
    return file.size === mirror.size && Math.abs(file.mtimeMs - mirror.mtimeMs) < 1
  }

  async function snapshotIfTouched(entry: LibraryEntry): Promise<void> {
    if (!(await isUntouched(entry).catch(() => false))) await snapshot(entry).catch(() => {})
  }

  return {
    versionFilePath,
    snapshotIfChanged: (entry, isFromCloud) => snapshot(entry, isFromCloud).catch(() => {}),
    snapshotIfTouched,

    async beginAnswer(entry) {
      const { id } = entry
      await snapshotIfTouched(entry)
      answers.set(id, (answers.get(id) ?? 0) + 1)
      keptForAnswer.delete(id)
      return async () => {
        await snapshotIfTouched(entry)
        const others = (answers.get(id) ?? 1) - 1
        if (others > 0) answers.set(id, others)
        else answers.delete(id)
      }
    },

    async willKeep(entry) {
      await snapshot(entry).catch(() => {})
      keptForAnswer.delete(entry.id)
      return isUntouched(entry).catch(() => false)
    },

    async list(docId) {
      const own = folderOf(docId)
      if (!own) return []
      const versions = (await versionNames(own)).map(async (file) => {
        const found = await stat(join(own, file)).catch(() => null)
        return { file, ts: Number.parseInt(file, 10), bytes: found?.size ?? 0 }
      })
      return (await Promise.all(versions)).sort((a, b) => b.ts - a.ts)
    },

    async restore(entry, version) {
      const [own, chosen, live] = [folderOf(entry.id), versionFilePath(entry.id, version), liveFileOf(entry)]
      if (!own || !chosen || !live) throw new Error("Unknown version.")
      const wanted = await readFile(chosen)
      const replaced = await readFile(live).catch(nullIfMissing)
      if (replaced && !replaced.equals(wanted)) await keep(own, versionExtension(entry.file) ?? ".html", replaced)
      await writeAtomic(live, wanted)
      await writeAtomic(join(own, "mirror.bin"), wanted)
      return wanted.length
    },

    async removeAll(docId) {
      const own = folderOf(docId)
      if (own) await rm(own, { recursive: true, force: true }).catch(() => {})
    },
  }
}

const nullIfMissing = (error: unknown): null => {
  if (isMissing(error)) return null
  throw error
}

/** Undefined: such documents have no restore points. */
function versionExtension(file: string): string | undefined {
  const extension = extensionOf(file)
  return VERSION_RE.test(`0${extension}`) ? extension : undefined
}

async function versionNames(folder: string): Promise<string[]> {
  const names = await readdir(folder).catch(() => [])
  return names.filter((name) => VERSION_RE.test(name))
}

/** Its name is the time, or the next one that is free: two changes may fall into one millisecond. */
async function keep(folder: string, extension: string, content: Buffer): Promise<void> {
  const taken = (await versionNames(folder)).map((name) => Number.parseInt(name, 10))
  const time = Math.max(Date.now(), ...taken.map((one) => one + 1))
  await mkdir(folder, { recursive: true })
  await writeFile(join(folder, `${time}${extension}`), content)
}

async function dropOldest(folder: string): Promise<void> {
  const oldest = (await versionNames(folder)).sort().slice(0, -VERSIONS_KEEP)
  for (const name of oldest) await rm(join(folder, name))
}
