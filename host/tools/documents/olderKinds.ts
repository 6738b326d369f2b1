import { delimiter, extname } from "node:path"
import { findProgram } from "../../processes/findProgram.ts"
import { programFolders } from "../env.ts"

/** What programs save today in place of the kinds that nothing here reads. */
const todaysKinds: Readonly<Record<string, string>> = {
  ".doc": "docx",
  ".heic": "jpg",
  ".heif": "jpg",
  ".odp": "pptx",
  ".ods": "xlsx",
  ".odt": "docx",
  ".ppt": "pptx",
  ".rtf": "docx",
  ".xls": "xlsx",
}

/** The result has a place of its own: beside the source may lie a newer file of that name. */
const documentPrograms: Converters = {
  soffice: (path, kind) => `soffice --headless --convert-to ${kind} --outdir "${path}.converted" "${path}"`,
}
const photoPrograms: Converters = {
  "heif-convert": (path, kind) => `heif-convert "${path}" "${path}.${kind}"`,
  sips: (path, kind) => `sips -s format jpeg "${path}" --out "${path}.${kind}"`,
  magick: (path, kind) => `magick "${path}" "${path}.${kind}"`,
}
type Converters = Readonly<Record<string, (path: string, kind: string) => string>>

export const isOlderKind = (path: string): boolean => extname(path).toLowerCase() in todaysKinds

/** How a document of an older or other kind can be read on this computer; nothing for all other files. */
export async function wayToReadOlder(path: string): Promise<string | undefined> {
  const kind = todaysKinds[extname(path).toLowerCase()]
  if (!kind) return undefined
  const folders = (await programFolders()).split(delimiter)
  for (const [program, command] of Object.entries(kind === "jpg" ? photoPrograms : documentPrograms))
    if (await findProgram(program, folders))
      return `Turn it into a .${kind} file with run_shell, and read that: ${command(path, kind)}`
  return `No program on this computer can read it. Ask the user to save it as .${kind}.`
}
