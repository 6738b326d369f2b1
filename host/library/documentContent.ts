import { readFile, stat } from "node:fs/promises"
import { type FileKind, isFileKind, isTextKind, MEDIA_IPC_MAX_BYTES } from "../../common/fileKinds.ts"
import type { DocKind } from "../../common/records/library.ts"
import { textForUtf8 } from "../files/textFile.ts"

const dataTypes: Readonly<Record<FileKind, string>> = {
  pdf: "application/pdf",
  docx: "application/vnd.openxmlformats-officedocument.wordprocessingml.document",
}

/**
 * A document in the form in which it travels to the page and on to the account's server: its text, or the bytes of a PDF
 * or Word file as a data URL. Null: it does not travel.
 */
export async function readContent(kind: DocKind, file: string): Promise<string | null> {
  if (isTextKind(kind)) return textForUtf8(await readFile(file))
  if (!isFileKind(kind) || (await stat(file)).size > MEDIA_IPC_MAX_BYTES) return null
  return `data:${dataTypes[kind]};base64,${await readFile(file, "base64")}`
}

/** What is to be stored. Any other text would destroy the file, so it throws. */
export function contentBytes(kind: DocKind, content: string): string | Buffer {
  if (isTextKind(kind)) return content
  const [, base64] = /^data:[^,]*;base64,(.+)$/s.exec(content) ?? []
  if (!base64 || !isFileKind(kind)) throw new Error("This is not the content of such a document.")
  return Buffer.from(base64, "base64")
}
