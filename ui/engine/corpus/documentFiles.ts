import type { FoundDocuments } from "../../../common/bridge/tools.ts"
import { getBridge } from "../../bridge.ts"

/** The plain-text documents at these paths and below them. What is no folder is taken as a document as it is. */
export async function listExtractFiles(
  paths: readonly string[],
  folder: string,
  maxFiles: number,
): Promise<FoundDocuments> {
  const given = paths.map((path) => path.trim().replace(/[\\/]+$/, "") || ".")
  const found = await getBridge()?.findDocuments?.(folder, given, maxFiles)
  if (!found) throw new Error("Documents cannot be found in this build.")
  return found
}

const NAMED_FILES = 8

export const namesOf = (paths: readonly string[]): string =>
  paths.slice(0, NAMED_FILES).join(", ") + (paths.length > NAMED_FILES ? ", …" : "")

export const notPlain = (paths: readonly string[]): string =>
  `${paths.length} document(s) were not read, since only .md and .txt files are: ${namesOf(paths)}.`
