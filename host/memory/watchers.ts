import { type FSWatcher, mkdirSync, watch } from "node:fs"
import { isFolder, mustAnswer } from "../files/answering.ts"
import type { VaultPlace } from "./notes/vaultFolder.ts"

interface Watched {
  readonly place: VaultPlace
  readonly watcher: FSWatcher
  timer?: NodeJS.Timeout
}

const SETTLE_MS = 400

/** Tells when other programs have changed notes. A folder that cannot be watched is tried again at its next use. */
export class VaultWatchers {
  readonly #watched = new Map<string, Watched>()
  /** Vaults whose drives have not answered yet. */
  readonly #asked = new Set<string>()
  readonly #onChange: (place: VaultPlace) => void

  /** `onChange` is called once for a burst of changes. */
  constructor(onChange: (place: VaultPlace) => void) {
    this.#onChange = onChange
  }

  /** At once for the application's own folders. The drive of another one is asked first whether it answers. */
  startWatcher(place: VaultPlace): void {
    if (this.#watched.has(place.id) || this.#asked.has(place.id)) return
    if (place.isOwn) {
      this.#watch(place)
      return
    }
    this.#asked.add(place.id)
    void mustAnswer(place.path)
      .then(
        () => {
          // Unless the vault was closed meanwhile.
          if (!this.#asked.has(place.id)) return
          this.#watch(place)
          // What has changed until now was not heard of.
          this.#onChange(place)
        },
        () => {}, // it is tried again at its next use
      )
      .finally(() => this.#asked.delete(place.id))
  }

  #watch(place: VaultPlace): void {
    try {
      if (place.isOwn) mkdirSync(place.path, { recursive: true })
      // Notes lie directly in the folder, so what is below it does not matter.
      const watcher = watch(place.path, { persistent: false }, (_event, file) => void this.#onEvent(place, file))
      watcher.on("error", () => this.release(place.id))
      this.#watched.set(place.id, { place, watcher })
    } catch {
      // It works without: the folder is read again before notes are written.
    }
  }

  release(vaultId: string): void {
    this.#asked.delete(vaultId)
    const watched = this.#watched.get(vaultId)
    this.#watched.delete(vaultId)
    clearTimeout(watched?.timer)
    watched?.watcher.close()
  }

  releaseAll(): void {
    for (const vaultId of [...this.#watched.keys(), ...this.#asked]) this.release(vaultId)
  }

  async #onEvent(place: VaultPlace, file: string | null): Promise<void> {
    // A folder that goes away reports its own name.
    const isGone = !(await isFolder(place.path).catch(() => false))
    const watched = this.#watched.get(place.id)
    if (!watched) return
    if (file && !/\.md$/i.test(file) && !isGone) return
    clearTimeout(watched.timer)
    watched.timer = setTimeout(() => {
      if (isGone) this.release(place.id)
      this.#onChange(place)
    }, SETTLE_MS).unref()
  }
}
