import { readdir, rm } from "node:fs/promises"
import { join } from "node:path"
import { isRunning } from "./presence.ts"

/** Folders with files of others, some of them very many. */
const NOT_OURS = /^(browser|server|worktrees|agent-vms)/

/** A process that was ended by force leaves the file behind that it was writing, which may be large. */
export async function removeLeftovers(folder: string): Promise<void> {
  // What is gone by now, or cannot be looked into, is for the next start.
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => [])
  for (const entry of entries) {
    const path = join(folder, entry.name)
    if (entry.isDirectory() && !NOT_OURS.test(entry.name)) await removeLeftovers(path)
    const writer = /\.(\d+)(-\d+)?\.tmp$/.exec(entry.name)?.[1]
    if (entry.isFile() && writer && !isRunning(Number(writer))) await rm(path, { force: true }).catch(() => {})
  }
}
