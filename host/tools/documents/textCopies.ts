import { createHash } from "node:crypto"
import type { FileHandle } from "node:fs/promises"
import { homedir } from "node:os"
import { basename, dirname, join, relative, sep } from "node:path"
import { mustAnswer } from "../../files/answering.ts"
import { insideRoot, pathFrom } from "../../files/guards.ts"
import type { WorkingFolder } from "../../files/workingFolder.ts"
import { contentOf } from "../knownFiles.ts"
import { MARK_BYTES, markIn } from "./copyMark.ts"

// The last line of every text that convert_document writes names its source. It tells whether somebody has changed the
// text since, which is then theirs, or the source, which the text then no longer shows.

/** What is written to `output`. `content` is the hash of the source from before it was read. */
export function textCopy(folder: WorkingFolder, source: string, output: string, markdown: string, content: string) {
  const path = folder.path(source)
  const way = insideRoot(folder.root, path)
    ? relative(dirname(folder.path(output)), path)
    : insideRoot(homedir(), path)
      ? join("~", relative(homedir(), path))
      : path
  const hashes = `${hashOf(folder, source, markdown)}, ${content.slice(0, 16)}`
  return `${markdown}\n\n<!-- converted from ${way.split(sep).join("/")}, ${hashes} -->\n`
}

/** Whether a text is the copy of this source, and nobody has written in it. */
export function isCopyOf(folder: WorkingFolder, source: string, text: string): boolean {
  const [mark, name = "", hash] = markIn(text) ?? []
  if (!mark || basename(name) !== basename(source)) return false
  return hash === hashOf(folder, source, text.slice(0, -mark.length))
}

function hashOf(folder: WorkingFolder, source: string, markdown: string): string {
  // Documents of one name from several folders come to lie in the same one.
  const origin = insideRoot(folder.root, folder.path(source)) ? "" : folder.path(source)
  return createHash("sha256").update(markdown).update(origin).digest("hex").slice(0, 16)
}

/** For whoever reads a file: a line when it is such a copy, and its source has been changed since. */
export async function noteOnSource(folder: WorkingFolder, path: string): Promise<string | undefined> {
  const changed = await changedSource(folder, path)
  if (!changed) return undefined
  const shown = shownPath(folder, changed.source)
  return `[${path} is a text copy of ${shown}, which has been changed since. Read it anew with convert_document, path "${shown}".]`
}

/** The document that a file is the copy of, when that has been changed since. */
export async function changedSource(
  folder: WorkingFolder,
  path: string,
): Promise<{ readonly source: string; readonly changedAt: number } | undefined> {
  if (!path.endsWith(".md")) return undefined
  try {
    await using copy = await folder.openFile(path)
    const [, name, , content] = markIn(await endOf(copy)) ?? []
    if (!name) return undefined
    const source = pathFrom(dirname(folder.path(path)), name)
    await mustAnswer(source)
    await using file = await folder.openFile(source)
    const [made, changed] = [await copy.stat(), await file.stat()]
    const changedAt = Math.max(changed.mtimeMs, changed.ctimeMs)
    if (changedAt <= made.mtimeMs) return undefined
    // All files of a folder that is copied get new dates.
    if (content ? (await contentOf(file)).startsWith(content) : changed.mtimeMs <= made.mtimeMs) return undefined
    if (!isCopyOf(folder, source, (await folder.readFile(path)).toString())) return undefined
    return { source, changedAt }
  } catch {
    // Without its source it reads as any other file.
    return undefined
  }
}

async function endOf(file: FileHandle): Promise<string> {
  const { size } = await file.stat()
  const start = Math.max(0, size - MARK_BYTES)
  const { buffer, bytesRead } = await file.read(Buffer.alloc(MARK_BYTES), 0, MARK_BYTES, start)
  return buffer.toString("utf8", 0, bytesRead)
}

/** From the working folder when it lies there. */
export function shownPath(folder: WorkingFolder, given: string): string {
  const path = folder.path(given)
  return insideRoot(folder.root, path) ? relative(folder.root, path).split(sep).join("/") || "." : path
}
