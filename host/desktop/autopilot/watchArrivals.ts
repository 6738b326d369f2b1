import { readdirSync, watch } from "node:fs"
import { stat } from "node:fs/promises"
import { join } from "node:path"
import { setTimeout as wait } from "node:timers/promises"
import { isNoiseFile } from "../recorder/events.ts"

const LOOK_MS = 1000
const PATIENCE_MS = 3_600_000

/**
 * Tells of each file that newly lies in a folder, once it is complete: downloads exist long before they have ended. Fails
 * when the folder cannot be watched. Answers how to stop.
 */
export function watchArrivals(folder: string, onArrival: (path: string, name: string) => void): () => void {
  const known = new Set(readdirSync(folder))
  let isStopped = false
  const watcher = watch(folder, { persistent: false }, (_, name) => {
    if (!name || known.has(name) || isNoiseFile(name)) return
    known.add(name)
    void waitUntilComplete(join(folder, name), () => isStopped).then((outcome) => {
      if (outcome === "complete") onArrival(join(folder, name), name)
      // It may come back under the same name.
      if (outcome === "gone") known.delete(name)
    })
  })
  watcher.on("error", () => {}) // the folder has gone, and with it everything that could arrive
  return () => {
    isStopped = true
    watcher.close()
  }
}

/** Complete is a file whose size stays the same for a moment, and is not nothing. */
async function waitUntilComplete(path: string, isStopped: () => boolean): Promise<"complete" | "folder" | "gone"> {
  let size = -1
  for (const end = Date.now() + PATIENCE_MS; Date.now() < end && !isStopped(); ) {
    const found = await stat(path).catch(() => null)
    if (!found) return "gone"
    if (found.isDirectory()) return "folder"
    if (found.size > 0 && found.size === size) return "complete"
    size = found.size
    await wait(LOOK_MS, undefined, { ref: false })
  }
  return "gone"
}
