import { existsSync, type FSWatcher, type Stats, statSync, watch } from "node:fs"
import { dirname, join, resolve } from "node:path"
import { messageOf } from "../../../common/failure.ts"
import { isNoiseFile, KINDS, makeEvent, type RecordedEvent } from "./events.ts"

const RENAME_PAIR_MS = 400
const OLD_NAME_MS = 30

interface FilesSourceOptions {
  readonly folders: readonly string[]
  readonly pairWindowMs?: number
  readonly onStatus?: (state: "ready" | "error", detail: unknown) => void
}

/** A part of a recording that is switched on and off with it. */
export interface RecorderSource {
  start(): void
  stop(): void
  setPaused?(paused: boolean): void
}

/** Watches folders with all that lies in them, and tells what becomes of their files. */
export class FilesSource implements RecorderSource {
  readonly stats = { raw: 0, emitted: 0 }
  readonly #emit: (event: RecordedEvent) => void
  readonly #folders: readonly string[]
  readonly #pairWindowMs: number
  readonly #onStatus: NonNullable<FilesSourceOptions["onStatus"]>
  #watchers: FSWatcher[] = []
  /** Files that have vanished, and may come back under another name. */
  readonly #gone = new Map<string, { readonly at: number; readonly timer: NodeJS.Timeout }>()
  readonly #created = new Set<string>()
  /** Files that were there when last heard of, and when they were written. */
  readonly #present = new Map<string, number>()
  /** Their paths by what stays the same under another name. */
  readonly #paths = new Map<string, string>()
  /** When files were given another name, by their old one. */
  readonly #moved = new Map<string, number>()

  constructor(emit: (event: RecordedEvent) => void, options: FilesSourceOptions) {
    this.#emit = emit
    this.#folders = options.folders.map((folder) => resolve(folder))
    this.#pairWindowMs = options.pairWindowMs ?? RENAME_PAIR_MS
    this.#onStatus = options.onStatus ?? (() => {})
  }

  start(): void {
    for (const folder of this.#folders) {
      try {
        const watcher = watch(folder, { recursive: true, persistent: false }, (_, name) => {
          if (name) this.#changed(join(folder, name))
        })
        watcher.on("error", (error) => this.#onStatus("error", `${folder}: ${messageOf(error)}`))
        this.#watchers.push(watcher)
      } catch (error) {
        this.#onStatus("error", `cannot watch ${folder}: ${messageOf(error)}`)
      }
    }
    this.#onStatus("ready", { folders: this.#folders.length })
  }

  stop(): void {
    for (const watcher of this.#watchers) watcher.close()
    for (const { timer } of this.#gone.values()) clearTimeout(timer)
    this.#watchers = []
    this.#gone.clear()
  }

  #changed(path: string): void {
    this.stats.raw++
    if (isNoiseFile(path)) return
    if (this.#present.has(path) || !existsSync(path)) return void this.#look(path)
    // Some systems tell of a new name before the old one, which is not known of a file that was there at the start.
    setTimeout(() => this.#watchers.length > 0 && this.#look(path), OLD_NAME_MS).unref()
  }

  #look(path: string): void {
    const now = Date.now()
    const found = statSync(path, { throwIfNoEntry: false })
    if (!found) this.#vanished(path, now)
    else if (!found.isDirectory()) this.#appeared(path, now, found)
  }

  #appeared(path: string, now: number, { dev, ino, mtimeMs }: Stats): void {
    const identity = `${dev} ${ino}`
    const before = this.#paths.get(identity)
    this.#paths.set(identity, path)
    // Some systems tell of the new name before the old one.
    if (before && before !== path && this.#present.has(before) && !existsSync(before)) this.#vanished(before, now)
    const oldPath = this.#renamedFrom(path, now)
    const writtenBefore = this.#present.get(path)
    this.#present.set(path, mtimeMs)
    // One change may be told several times.
    if (!oldPath && writtenBefore === mtimeMs) return
    if (oldPath && oldPath !== path) {
      this.#moved.set(oldPath, now)
      this.#tell(KINDS.FILE_RENAMED, now, { oldPath, path })
      return
    }
    // A save that replaces the file takes it away for a moment.
    const isKnown = oldPath === path || writtenBefore !== undefined || this.#created.has(path)
    this.#created.add(path)
    this.#tell(isKnown ? KINDS.FILE_MODIFIED : KINDS.FILE_CREATED, now, { path, mtimeMs })
  }

  #vanished(path: string, at: number): void {
    this.#present.delete(path)
    // The notice of a file that was told of as renamed already.
    if (at - (this.#moved.get(path) ?? 0) <= this.#pairWindowMs) return
    clearTimeout(this.#gone.get(path)?.timer)
    const timer = setTimeout(() => {
      this.#gone.delete(path)
      this.#tell(KINDS.FILE_DELETED, Date.now(), { path })
    }, this.#pairWindowMs).unref()
    this.#gone.set(path, { at, timer })
  }

  #renamedFrom(path: string, now: number): string | undefined {
    for (const [old, { at, timer }] of this.#gone) {
      if (dirname(old) !== dirname(path) || now - at > this.#pairWindowMs) continue
      // The same name is the better match than any other.
      if (this.#gone.has(path) && old !== path) continue
      clearTimeout(timer)
      this.#gone.delete(old)
      return old
    }
    return undefined
  }

  #tell(...[kind, t, fields]: Parameters<typeof makeEvent>): void {
    this.stats.emitted++
    this.#emit(makeEvent(kind, t, fields))
  }
}
