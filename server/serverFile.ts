import { randomBytes } from "node:crypto"
import { linkSync, readFileSync, renameSync, rmSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import type { LocalServerFile } from "../common/records/localServer.ts"

const fileIn = (folder: string): string => join(folder, "server.json")

/** The key is made once and outlives the run: two-step secrets are encrypted with it. */
export function loadServerFile(folder: string): LocalServerFile {
  const file = fileIn(folder)
  const stored = read(file)
  if (stored) return stored
  const made = { port: 0, key: randomBytes(32).toString("base64url") }
  const draft = writeDraft(file, made)
  try {
    // Two servers that start at once have to end up with one key: a link, unlike a rename, never replaces a file.
    linkSync(draft, file)
    return made
  } catch {
    const other = read(file)
    if (other) return other
    renameSync(file, `${file}.corrupt-${Date.now()}`)
    renameSync(draft, file)
    return made
  } finally {
    rmSync(draft, { force: true })
  }
}

export function saveServerFile(folder: string, content: LocalServerFile): void {
  const file = fileIn(folder)
  renameSync(writeDraft(file, content), file)
}

function writeDraft(file: string, content: LocalServerFile): string {
  const draft = `${file}.${process.pid}.tmp`
  writeFileSync(draft, JSON.stringify(content, null, 2), { mode: 0o600 })
  return draft
}

function read(file: string): LocalServerFile | null {
  try {
    const stored = JSON.parse(readFileSync(file, "utf8")) as Partial<LocalServerFile> | null
    return typeof stored?.key === "string" && stored.key !== "" ? { port: Number(stored.port), key: stored.key } : null
  } catch {
    return null
  }
}
