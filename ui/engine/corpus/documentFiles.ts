import { messageOf } from "../../../common/failure.ts"
import { isRecord, parseJson, textOf } from "../../../common/json.ts"
import { invokeMainTool } from "./readPages.ts"

const WALK_DEPTH = 3
/** The last one holds what a Deep Dive of a command-line agent leaves behind. */
const SKIPPED_FOLDERS = ["node_modules", ".git", ".pmr-deepdive"]
export const DOCUMENT_NAME = /\.(?:md|markdown|txt)$/i
const OTHER_DOCUMENT = /\.(?:doc[mx]?|dotx|epub|od[pst]|pdf|ppt[mx]?|rtf|xls[mx]?)$/i

export interface FoundDocuments {
  /** In the order of their discovery. */
  readonly files: readonly string[]
  /** Documents that are no plain text, such as Word and PDF files, and have not been converted to it. */
  readonly others: readonly string[]
  /** What the reader has to know about how complete the list is. */
  readonly notes: readonly string[]
  /** There are more files than were asked for. */
  readonly isCapped: boolean
}

/** The plain-text documents at these paths. What is no folder is taken as a document as it is. */
export async function listExtractFiles(
  paths: readonly string[],
  folder: string,
  maxFiles: number,
): Promise<FoundDocuments> {
  const files = new Set<string>()
  const others = new Set<string>()
  const notes: string[] = []

  async function walk(dir: string, entries: readonly unknown[], depth: number): Promise<void> {
    for (const entry of entries) {
      if (files.size > maxFiles) return
      const name = isRecord(entry) ? textOf(entry.name) : ""
      if (!name) continue
      const path = joinPath(dir, name)
      if (isRecord(entry) && entry.type === "dir") {
        if (depth >= WALK_DEPTH || SKIPPED_FOLDERS.includes(name)) continue
        try {
          await walk(path, await listFolder(path, folder), depth + 1)
        } catch (error) {
          notes.push(`could not list ${path}: ${messageOf(error)}`)
        }
      } else if (DOCUMENT_NAME.test(name)) {
        files.add(path)
      } else if (OTHER_DOCUMENT.test(name)) {
        others.add(path)
      }
    }
  }

  for (const given of paths) {
    if (files.size > maxFiles) break
    const path = given.trim().replace(/[\\/]+$/, "") || "."
    const entries = await listFolder(path, folder).catch(() => null)
    if (entries) await walk(path, entries, 0)
    else files.add(path.replaceAll("\\", "/"))
  }
  const isConverted = (path: string) => files.has(path.replace(OTHER_DOCUMENT, ".md")) || files.has(`${path}.md`)
  return {
    files: [...files].slice(0, maxFiles),
    others: [...others].filter((path) => !isConverted(path)),
    notes,
    isCapped: files.size > maxFiles,
  }
}

async function listFolder(path: string, folder: string): Promise<readonly unknown[]> {
  const entries = parseJson(await invokeMainTool("list_dir", { path }, folder))
  if (!Array.isArray(entries)) throw new Error(`unexpected list_dir result for ${path}`)
  return entries
}

const joinPath = (dir: string, name: string) => (dir === "." ? name : `${dir}/${name}`).replaceAll("\\", "/")
