import { mkdirSync } from "node:fs"
import { dirname } from "node:path"
import BetterSqlite from "better-sqlite3"

/**
 * Locks a file until the answered function is called or this process has ended, however it ends: the system itself frees
 * the lock. Null: another process has it, also after `patienceMs`, for which this one stands still. Throws where files
 * cannot be locked.
 */
export function lockFile(file: string, patienceMs = 0): (() => void) | null {
  mkdirSync(dirname(file), { recursive: true })
  const database = new BetterSqlite(file, { timeout: patienceMs })
  try {
    // Node.js has no file locks of its own. Nothing is ever written here.
    database.exec("BEGIN EXCLUSIVE")
    return () => void database.close()
  } catch (error) {
    database.close()
    if ((error as { code?: string }).code === "SQLITE_BUSY") return null
    throw error
  }
}
