import { readFileSync, renameSync } from "node:fs"
import { writeAtomicSync } from "./writeAtomic.ts"

/** Files that are there but could not be read. What a caller holds is then not their content. */
const unread = new Set<string>()

/**
 * The content of a small settings file or index. A missing file reads as `fallback`, and so does a damaged one, which
 * is set aside first. What comes back is as trustworthy as the file: check it where older versions or people wrote it.
 */
export function readJson<T>(path: string, fallback: T): T {
  let text: string
  try {
    text = readFileSync(path, "utf8")
  } catch (error) {
    if (isMissing(error)) unread.delete(path)
    else unread.add(path)
    return fallback
  }
  unread.delete(path)
  try {
    return JSON.parse(text) as T
  } catch {
    setAside(path)
    return fallback
  }
}

/**
 * Replaces the file and answers whether it was written. A file that could not be read is left alone until a later
 * `readJson` has seen its content, so that a passing failure does not replace it by nearly nothing.
 */
export function writeJson(path: string, value: unknown): boolean {
  if (unread.has(path)) return false
  try {
    writeAtomicSync(path, JSON.stringify(value, null, 2))
    return true
  } catch {
    return false
  }
}

/** Moves a damaged file out of the way. Its bytes stay for whoever wants to save something from them. */
export function setAside(path: string): void {
  try {
    renameSync(path, `${path}.corrupt-${Date.now()}`)
  } catch {
    // It stays where it is, and the next read tries again.
  }
}

export function isMissing(error: unknown): boolean {
  return (error as NodeJS.ErrnoException).code === "ENOENT"
}
