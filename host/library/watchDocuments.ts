import { type FSWatcher, mkdirSync, watch } from "node:fs"
import type { LibraryEntry } from "../../common/records/library.ts"

const DOCUMENT = /\.(?:html|md|pdf|docx|mp4)$/i

/** Hears which document files were changed, by anybody, once no more was written for a while. */
export interface DocumentListener {
  readonly quietMs: number
  readonly onChanged: (entry: LibraryEntry) => void
}

/** Answers how to stop. */
export function watchDocuments(
  folder: string,
  list: () => readonly LibraryEntry[],
  listeners: readonly DocumentListener[],
): () => void {
  const waiting = new Map<string, readonly NodeJS.Timeout[]>()

  function note(name: string | null): void {
    if (!name || !DOCUMENT.test(name)) return
    const entry = list().find(({ file }) => file === name)
    if (!entry) return
    waiting.get(entry.id)?.forEach(clearTimeout)
    const timers = listeners.map(({ quietMs, onChanged }) => setTimeout(onChanged, quietMs, entry).unref())
    waiting.set(entry.id, timers)
  }

  let watcher: FSWatcher | undefined
  try {
    mkdirSync(folder, { recursive: true })
    watcher = watch(folder, { persistent: false }, (_, name) => note(name))
    watcher.on("error", () => watcher?.close())
  } catch {
    // Restore points then come from saves, restores and the next start alone.
  }
  return () => {
    watcher?.close()
    for (const timers of waiting.values()) timers.forEach(clearTimeout)
  }
}
