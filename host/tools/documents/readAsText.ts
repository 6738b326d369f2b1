import { decodeText } from "../../files/textFile.ts"
import type { WorkingFolder } from "../../files/workingFolder.ts"
import { PictureReader } from "../../recognition/ocr.ts"
import { programFolders } from "../env.ts"
import { pdfThread } from "../pdfRead.ts"
import { textThread } from "../textThread.ts"
import { documentToMarkdown, isDocument } from "./documentToMarkdown.ts"

const OCR_PAGES = 100

/** The text of a file, whatever its kind: PDF and Word files, pages, pictures with writing on them, plain text. */
export async function readAsText(folder: WorkingFolder, path: string): Promise<string> {
  await using file = await folder.openFile(path)
  if (!isDocument(path)) return decodeText(await file.readFile()).text
  await using reader = new PictureReader()
  const env = { ...process.env, PATH: await programFolders() }
  return await documentToMarkdown(path, folder, file, {
    pdf: pdfThread,
    texts: textThread,
    reader,
    ocrPages: OCR_PAGES,
    env,
  })
}
