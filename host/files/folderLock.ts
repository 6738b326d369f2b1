import { lockFile } from "../instances/lockFile.ts"

const PATIENCE_MS = 3_000

/** Keeps other instances out while this one reads and changes files that they share. `act` must not wait for anything. */
export function whileLocked<Result>(file: string, act: () => Result): Result {
  const unlock = lockPatiently(file)
  try {
    return act()
  } finally {
    unlock?.()
  }
}

/** Some network disks know no locks, and an instance may hang in the middle: a save must not fail for that. */
function lockPatiently(file: string): (() => void) | null {
  try {
    return lockFile(file, PATIENCE_MS)
  } catch {
    return null
  }
}
