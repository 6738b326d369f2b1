import { existsSync, type FSWatcher, mkdirSync, watch } from "node:fs"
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
  readonly #onChange: (place: VaultPlace) => void

  /** `onChange` is called once for a burst of changes. */
  constructor(onChange: (place: VaultPlace) => void) {
    this.#onChange = onChange
  }

  startWatcher(place: VaultPlace): void {
    if (this.#watched.has(place.id)) return
    try {
      if (place.isOwn) mkdirSync(place.path, { recursive: true })
      // Notes lie directly in the folder, so what is below it does not matter.
      const watcher = watch(place.path, { persistent: false }, (_event, file) => this.#onEvent(place, file))
      watcher.on("error", () => this.release(place.id))
      this.#watched.set(place.id, { place, watcher })
    } catch {
      // It works without: the folder is read again before notes are written.
    }
  }

  release(vaultId: string): void {
    const watched = this.#watched.get(vaultId)
    this.#watched.delete(vaultId)
    clearTimeout(watched?.timer)
    watched?.watcher.close()
  }

  releaseAll(): void {
    for (const vaultId of [...this.#watched.keys()]) this.release(vaultId)
  }

  #onEvent(place: VaultPlace, file: string | null): void {
    const watched = this.#watched.get(place.id)
    if (!watched) return
    // A folder that goes away reports its own name.
    const isGone = !existsSync(place.path)
    if (file && !/\.md$/i.test(file) && !isGone) return
    clearTimeout(watched.timer)
    watched.timer = setTimeout(() => {
      if (isGone) this.release(place.id)
      this.#onChange(place)
    }, SETTLE_MS).unref()
  }
}
