import { lstat } from "node:fs/promises"
import { extname } from "node:path"
import type { WorkingFolder } from "../files/workingFolder.ts"

/** For `word` "edited", "contract.pdf" gives "contract (edited).pdf", or "contract (edited 2).pdf" when there is one. */
export async function freeCopy(folder: WorkingFolder, path: string, word: string): Promise<string> {
  const extension = extname(path)
  for (let number = 1; ; number++) {
    const copy = `${path.slice(0, -extension.length)} (${word}${number > 1 ? ` ${number}` : ""})${extension}`
    if (!(await lstat(await folder.checkedPath(copy)).catch(() => null))) return copy
  }
}
