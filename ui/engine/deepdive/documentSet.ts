import { messageOf } from "../../../common/failure.ts"
import { leavesFolder } from "../../../common/tools/paths.ts"
import { listExtractFiles, namesOf, notPlain } from "../corpus/documentFiles.ts"
import { readPage } from "../corpus/readPages.ts"

const MAX_DEEP_DIVE_FILES = 600
const PAGE_LINES = 2000
const MAX_PAGES = 40
const CHAIN_FILE_LIMIT = 200_000
const CHAIN_CORPUS_LIMIT = 1_200_000

/** Data, pages and pictures lie in most folders of work. Where an answer needs them, the models say that they are missing. */
const USUAL = /\.(?:[ct]sv|hei[cf]|html?|jpe?g|key|png|webp)$/i

const unread = (paths: readonly string[]): readonly string[] =>
  notPlain(paths, "Have them converted to Markdown first, in a message without Deep Dive.")

export interface DocumentSet {
  readonly text: string
  readonly files: number
  /** What the user has to know about how complete it is. */
  readonly warnings: readonly string[]
}

/** The plain-text documents of the working folder, written into one text for models that have no tools. */
export async function loadDocumentSet(
  folder: string,
  wanted: readonly string[] = [],
  isAborted: () => boolean = () => false,
): Promise<DocumentSet> {
  const paths = wanted.map((path) => path.trim()).filter((path) => path && !leavesFolder(path))
  const found = await listExtractFiles(paths.length ? paths : ["."], folder, MAX_DEEP_DIVE_FILES)
  const { files } = found
  if (!files.length) {
    return {
      text: "",
      files: 0,
      warnings: [
        "the working folder holds no readable .md/.txt documents, so this ran on the request alone.",
        ...unread(found.others),
      ],
    }
  }
  const parts: string[] = []
  const leftOut: string[] = []
  const incomplete: string[] = []
  let length = 0
  for (const path of files) {
    if (isAborted()) break
    if (length > CHAIN_CORPUS_LIMIT) {
      leftOut.push(path)
      continue
    }
    const { text, isWhole } = await readDocumentInline(path, folder)
    if (!isWhole) incomplete.push(path)
    const part = `\n=== FILE: ${path} ===\n${text}\n`
    parts.push(part)
    length += part.length
  }
  const capped = `corpus capped at ${MAX_DEEP_DIVE_FILES} files — MORE FILES EXIST and are NOT covered; re-run with paths scoped to the remainder.`
  const warnings = [
    ...found.notes,
    ...unread(found.others.filter((path) => !USUAL.test(path))),
    ...(found.isCapped ? [capped] : []),
    ...(incomplete.length ? [notWhole(incomplete)] : []),
    ...(leftOut.length ? [overBudget(leftOut)] : []),
  ]
  // Each begins with its path.
  const text = parts.toSorted().join("").trim()
  const absent = [...warnings, ...unread(found.others.filter((path) => USUAL.test(path)))]
  return { text: absent.length ? `${missing(absent)}\n\n${text}` : text, files: parts.length, warnings }
}

/** Models would take the set for everything there is. */
const missing = (warnings: readonly string[]) =>
  `=== NOT IN THIS SET ===\nWhat you do not find here may stand in these, so never say that it does not exist:\n${warnings.map((warning) => `- ${warning}`).join("\n")}`

function overBudget(leftOut: readonly string[]): string {
  return `the corpus exceeded the inline budget — ${leftOut.length} file(s) at the tail were not reviewed: ${namesOf(leftOut)}. Narrow the folder or scope the review to fewer files.`
}

function notWhole(paths: readonly string[]): string {
  return `${paths.length} file(s) were not reviewed to their end, being longer than ${CHAIN_FILE_LIMIT.toLocaleString()} characters or unreadable: ${namesOf(paths)}.`
}

async function readDocumentInline(path: string, folder: string): Promise<{ text: string; isWhole: boolean }> {
  let text = ""
  try {
    for (let pages = 0, offset: number | undefined = 1; offset !== undefined && pages < MAX_PAGES; pages++) {
      const page = await readPage(path, offset, PAGE_LINES, folder)
      if (!page) break
      text += (text && "\n") + page.body
      if (text.length > CHAIN_FILE_LIMIT) {
        const limit = CHAIN_FILE_LIMIT.toLocaleString()
        const note = `…[file truncated at ${limit} chars — read_file ${path} with offset for the rest]`
        return { text: `${text.slice(0, CHAIN_FILE_LIMIT)}\n${note}`, isWhole: false }
      }
      offset = page.nextOffset
    }
  } catch (error) {
    return { text: text || `(could not read: ${messageOf(error) || "read failed"})`, isWhole: false }
  }
  return { text, isWhole: true }
}
