import { type FSWatcher, readdirSync, statSync, watch } from "node:fs"
import { stat } from "node:fs/promises"
import { join } from "node:path"
import { setTimeout as wait } from "node:timers/promises"
import { messageOf } from "../../../common/failure.ts"
import { mustAnswer } from "../../files/answering.ts"
import { isNoiseFile } from "../record/events.ts"

const LOOK_MS = 1000
const PATIENCE_MS = 3_600_000

export interface ArrivalWatch {
  /** Why nothing can arrive at the moment; "" while the folder is watched. */
  readonly obstacle: () => string
  readonly stop: () => void
}

/**
 * Tells of each file that newly lies in a folder, once it is complete: downloads exist long before they have ended. The
 * folder may come later, and go for a while, as a stick does.
 */
export function watchArrivals(
  folder: string,
  onArrival: (path: string, name: string) => void,
  onChange: () => void,
): ArrivalWatch {
  const known = new Map<string, string>()
  const watched = new Set<string>()
  let watcher: FSWatcher | undefined
  let obstacle = ""
  /** Which folder is watched: another one may take its name. */
  let place = ""
  /** When it was last there. */
  let seenAt = 0
  let isStopped = false
  let isAsked = false

  /** A drive that does not answer would hold up the host, so it is asked first. */
  async function lookWhenItAnswers(): Promise<void> {
    if (isAsked) return
    isAsked = true
    try {
      await mustAnswer(folder)
      if (!isStopped) look()
    } catch (error) {
      report(messageOf(error))
    }
    isAsked = false
  }

  function report(problem: string): void {
    if (obstacle === problem) return
    obstacle = problem
    onChange()
  }

  function look(): void {
    const now = identityOf(folder)
    if (!now || now !== place) follow(now)
    if (place) seenAt = Date.now()
  }

  function follow(now: string): void {
    watcher?.close()
    try {
      place = ""
      if (!now) throw new Error("it is not there")
      watcher = watch(folder, { persistent: false }, notice)
      watcher.on("error", () => {}) // The next look finds what has become of the folder.
      for (const name of readdirSync(folder)) {
        const changedAt = statSync(join(folder, name), { throwIfNoEntry: false })?.ctimeMs ?? 0
        if (seenAt && changedAt > seenAt) notice("rename", name)
        else known.set(name, identityOf(join(folder, name)))
      }
      place = now
      report("")
    } catch (error) {
      report(messageOf(error))
    }
  }

  function notice(change: string, name: string | null): void {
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
  }

  look()
  seenAt ||= Date.now()
  const looking = setInterval(lookWhenItAnswers, LOOK_MS).unref()
  return {
    obstacle: () => obstacle,
    stop() {
      isStopped = true
      clearInterval(looking)
      watcher?.close()
    },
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
