import { delimiter, extname } from "node:path"
import { findProgram } from "../../processes/findProgram.ts"
import { programFolders } from "../env.ts"

/** What programs save today in place of the kinds that nothing here reads. */
const todaysKinds: Readonly<Record<string, string>> = {
  ".doc": "docx",
  ".odp": "pptx",
  ".ods": "xlsx",
  ".odt": "docx",
  ".ppt": "pptx",
  ".xls": "xlsx",
}

/** How a document of an older or other kind can be read on this computer; nothing for all other files. */
export async function wayToReadOlder(path: string): Promise<string | undefined> {
  const kind = todaysKinds[extname(path).toLowerCase()]
  if (!kind) return undefined
  const program = await findProgram("soffice", (await programFolders()).split(delimiter))
  return program
    ? `Turn it into a .${kind} file with run_shell, and read that: soffice --headless --convert-to ${kind} "${path}"`
    : `No program on this computer can read it. Ask the user to save it as .${kind}.`
}
