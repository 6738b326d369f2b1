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

const PICTURE = /\.(?:hei[cf]|jpe?g|png|webp)$/i
const isWebPage = (path: string): number => Number(/\.html?$/i.test(path))

/** Names what was left out, and `way`: how documents can be read. A folder of photographs or web pages hides none. */
export function notPlain(paths: readonly string[], way: string): readonly string[] {
  const pictures = paths.filter((path) => PICTURE.test(path))
  const documents = paths
    .filter((path) => !PICTURE.test(path))
    .toSorted((one, other) => isWebPage(one) - isWebPage(other))
  const notes = [
    documents.length > 0 &&
      `${documents.length} document(s) were not read, since only .md and .txt files are: ${namesOf(documents)}. ${way}`,
    pictures.length > 0 &&
      `${pictures.length} picture(s) were not looked at: ${namesOf(pictures)}. Only those that show a text, such as letters, have to be converted.`,
  ]
  return notes.filter((note) => note !== false)
}
