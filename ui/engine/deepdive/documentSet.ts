import { messageOf } from "../../../common/failure.ts"
import { findDocuments, leavesFolder } from "../corpus/documentFiles.ts"
import { readPage } from "../corpus/readPages.ts"

const MAX_DEEP_DIVE_FILES = 600
const PAGE_LINES = 2000
const MAX_PAGES = 40
const CHAIN_FILE_LIMIT = 200_000
const CHAIN_CORPUS_LIMIT = 1_200_000
const NAMED_FILES = 8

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
  const found = await findDocuments(paths.length ? paths : ["."], folder, MAX_DEEP_DIVE_FILES)
  const files = found.files.toSorted()
  if (!files.length) {
    return {
      text: "",
      files: 0,
      warnings: ["the working folder holds no readable .md/.txt documents, so this ran on the request alone."],
    }
  }
  const parts: string[] = []
  const leftOut: string[] = []
  let length = 0
  for (const path of files) {
    if (isAborted()) break
    if (length > CHAIN_CORPUS_LIMIT) {
      leftOut.push(path)
      continue
    }
    const part = `\n=== FILE: ${path} ===\n${await readDocumentInline(path, folder)}\n`
    parts.push(part)
    length += part.length
  }
  const capped = `corpus capped at ${MAX_DEEP_DIVE_FILES} files — MORE FILES EXIST and are NOT covered; re-run with paths scoped to the remainder.`
  return {
    text: parts.join("").trim(),
    files: files.length,
    warnings: [...found.notes, ...(found.isCapped ? [capped] : []), ...(leftOut.length ? [overBudget(leftOut)] : [])],
  }
}

function overBudget(leftOut: readonly string[]): string {
  const names = leftOut.slice(0, NAMED_FILES).join(", ") + (leftOut.length > NAMED_FILES ? ", …" : "")
  return `the corpus exceeded the inline budget — ${leftOut.length} file(s) at the tail were not reviewed: ${names}. Narrow the folder or scope the review to fewer files.`
}

async function readDocumentInline(path: string, folder: string): Promise<string> {
  let text = ""
  try {
    for (let pages = 0, offset: number | undefined = 1; offset !== undefined && pages < MAX_PAGES; pages++) {
      const page = await readPage(path, offset, PAGE_LINES, folder)
      if (!page) break
      text += (text && "\n") + page.body
      if (text.length > CHAIN_FILE_LIMIT) {
        const limit = CHAIN_FILE_LIMIT.toLocaleString()
        return `${text.slice(0, CHAIN_FILE_LIMIT)}\n…[file truncated at ${limit} chars — read_file ${path} with offset for the rest]`
      }
      offset = page.nextOffset
    }
  } catch (error) {
    return text || `(could not read: ${messageOf(error) || "read failed"})`
  }
  return text
}
