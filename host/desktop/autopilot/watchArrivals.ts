import { readdirSync, statSync, watch } from "node:fs"
import { stat } from "node:fs/promises"
import { join } from "node:path"
import { setTimeout as wait } from "node:timers/promises"
import { isNoiseFile } from "../record/events.ts"

const LOOK_MS = 1000
const PATIENCE_MS = 3_600_000

/**
 * Tells of each file that newly lies in a folder, once it is complete: downloads exist long before they have ended. Fails
 * when the folder cannot be watched. Answers how to stop.
 */
export function watchArrivals(folder: string, onArrival: (path: string, name: string) => void): () => void {
  const known = new Map(readdirSync(folder).map((name) => [name, identityOf(join(folder, name))]))
  const watched = new Set<string>()
  let isStopped = false
  const watcher = watch(folder, { persistent: false }, (change, name) => {
    if (!name || watched.has(name) || isNoiseFile(name)) return
    const path = join(folder, name)
    const identity = identityOf(path)
    // Scanners and downloads use a name again, at times before the notice of the last file's going is read.
    if (!identity) return void known.delete(name)
    if (known.has(name) && (change === "change" || known.get(name) === identity)) return
    watched.add(name)
    void waitUntilComplete(path, () => isStopped).then((outcome) => {
      watched.delete(name)
      if (outcome !== "gone") known.set(name, identityOf(path))
      if (outcome === "complete" && !isStopped) onArrival(path, name)
    })
  })
  watcher.on("error", () => {}) // the folder has gone, and with it everything that could arrive
  return () => {
    isStopped = true
    watcher.close()
  }
}

/** Another text for another file of the same name; "" when there is none. */
function identityOf(path: string): string {
  try {
    const { ino, birthtimeMs } = statSync(path)
    return `${ino} ${birthtimeMs}`
  } catch {
    return ""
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
