import { type FSWatcher, mkdirSync, watch } from "node:fs"
import type { LibraryEntry } from "../../common/records/library.ts"

/** A burst of writes, such as those of one answer of the agent, counts as one change. */
const QUIET_MS = 2_500
const DOCUMENT = /\.(?:html|md|pdf|docx)$/i

/** Tells which document files were changed, by anybody. Answers how to stop. */
export function watchDocuments(
  folder: string,
  list: () => readonly LibraryEntry[],
  onChanged: (entry: LibraryEntry) => void,
): () => void {
  const waiting = new Map<string, NodeJS.Timeout>()

  function note(name: string | null): void {
    if (!name || !DOCUMENT.test(name)) return
    const entry = list().find(({ file }) => file === name)
    if (!entry) return
    clearTimeout(waiting.get(entry.id))
    const timer = setTimeout(() => {
      waiting.delete(entry.id)
      onChanged(entry)
    }, QUIET_MS)
    waiting.set(entry.id, timer.unref())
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
    for (const timer of waiting.values()) clearTimeout(timer)
  }
}
