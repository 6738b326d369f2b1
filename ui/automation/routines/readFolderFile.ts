import { getBridge } from "../../bridge.ts"
import { quietly } from "../../state/quietly.ts"

/** A text file of the working folder as the agent's own tool shows it; null when there is none to read. */
export async function readFolderFile(folder: string, path: string | undefined): Promise<string | null> {
  if (!folder || !path) return null
  const read = await quietly(getBridge()?.invokeTool?.("read_file", { path }, folder))
  return read?.ok ? (read.result ?? "") : null
}
