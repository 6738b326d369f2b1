import { getBridge } from "../../bridge.ts"
import { answered } from "../../state/quietly.ts"

export interface FolderFile {
  /** As the agent's own tool shows it; "" when there is no such file. Of a long one the first and the last page. */
  readonly text: string
  /** Why a file that may well be there cannot be read. */
  readonly problem?: string
}

const PAGE_LINES = 2000

export async function readFolderFile(folder: string, path: string | undefined): Promise<FolderFile> {
  if (!folder || !path) return { text: "" }
  const read = async (offset: number): Promise<FolderFile> => {
    const args = { path, offset, limit: PAGE_LINES }
    const page = await answered(getBridge()?.invokeTool?.("read_file", args, folder, { wholeLines: true }))
    if (page?.ok) return { text: page.result ?? "" }
    const problem = page?.error || "It could not be read."
    return problem.startsWith("File not found") ? { text: "" } : { text: "", problem }
  }
  const first = await read(1)
  const total = Number(/\n\[Showing lines 1-\d+ of (\d+)\. The file continues/.exec(first.text)?.[1])
  if (!total) return first
  const last = await read(Math.max(PAGE_LINES, total - PAGE_LINES) + 1)
  return { ...last, text: `${first.text}\n\n${last.text}` }
}
