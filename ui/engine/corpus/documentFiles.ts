import { messageOf } from "../../../common/failure.ts"
import { isRecord, parseJson, textOf } from "../../../common/json.ts"
import { mapWithConcurrency } from "../../../common/mapWithConcurrency.ts"
import { getBridge } from "../../bridge.ts"
import { invokeMainTool } from "./readPages.ts"

const FOLDERS_AT_ONCE = 8
/** Installed packages bring texts of their own. The last one holds what a Deep Dive of a command-line agent leaves behind. */
const SKIPPED_FOLDERS = ["node_modules", "site-packages", ".git", ".pmr-deepdive"]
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

/**
 * The plain-text documents at these paths and below them, however deep. What is no folder is taken as a document as it
 * is. Those that lie nearer come first, so that of too many the deepest are left out.
 */
export async function listExtractFiles(
  paths: readonly string[],
  folder: string,
  maxFiles: number,
  isAborted: () => boolean = () => false,
): Promise<FoundDocuments> {
  const files = new Set<string>()
  const others = new Set<string>()
  const notes: string[] = []
  const placesSeen = new Set<string>()

  /** Answers the folders in it. */
  function sort(dir: string, entries: readonly unknown[]): readonly string[] {
    return entries.filter(isRecord).flatMap((entry) => {
      const name = textOf(entry.name)
      if (!name) return []
      const path = joinPath(dir, name)
      if (entry.type === "dir") return SKIPPED_FOLDERS.includes(name) ? [] : path
      if (DOCUMENT_NAME.test(name)) files.add(path)
      else if (OTHER_DOCUMENT.test(name)) others.add(path)
      return []
    })
  }

  /** A link may lead to a folder that it lies in, and so on for ever. */
  async function notSeen(dirs: readonly string[]): Promise<readonly string[]> {
    const places = await getBridge()
      ?.realPlaces?.(folder, dirs)
      .catch(() => null)
    return dirs.filter((dir, index) => {
      const place = places?.[index] ?? dir
      if (placesSeen.has(place)) return false
      placesSeen.add(place)
      return true
    })
  }

  const given = paths.map((path) => path.trim().replace(/[\\/]+$/, "") || ".")
  let level = await notSeen(given)
  for (let isFirst = true; level.length > 0 && files.size <= maxFiles && !isAborted(); isFirst = false) {
    const list = async (dir: string) => (isAborted() ? [] : listFolder(dir, folder).catch(messageOf))
    const lists = await mapWithConcurrency(level, FOLDERS_AT_ONCE, list)
    const below: string[] = []
    for (const [index, found] of lists.entries()) {
      const dir = level[index]!
      if (typeof found !== "string") below.push(...sort(dir, found))
      else if (isFirst) files.add(dir.replaceAll("\\", "/"))
      else notes.push(`could not list ${dir}: ${found}`)
    }
    level = await notSeen(below)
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
