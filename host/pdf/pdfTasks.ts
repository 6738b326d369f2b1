import { readWhole } from "../files/readWhole.ts"
import type { PdfEditOp } from "./edit/operation.ts"
import type { PdfEditOptions } from "./edit/pdfEdit.ts"
import { countPages, drawPage, drawPartToRead, drawToRead, pageSizes, readPages } from "./pages.ts"
import type { EditedFacts } from "./redact/verify.ts"
import { type ReadManyPages, readRunsOf, TextSource } from "./text/textSource.ts"

/** What can be asked of a PDF thread. Files come as descriptors. What edits is loaded by its first use. */
export const pdfTasks = {
  countPages,
  drawPage,
  drawPartToRead,
  drawToRead,
  pageSizes,
  readPages,
  readRunsOf,
  inspectPdf: async (file: number, name: string, pages?: string) => {
    const { inspectPdf } = await import("./inspectPdf.ts")
    return withTexts(file, (texts) => inspectPdf(readWhole(file), texts, name, pages))
  },
  editPdf: async (file: number, name: string, edits: readonly PdfEditOp[], options: PdfEditOptions) =>
    (await import("./edit/pdfEdit.ts")).editPdf(file, name, edits, options, readMany),
  picturePages: async (file: number) => {
    const { picturePages } = await import("./redact/picturePages.ts")
    const count = await countPages(file)
    return withTexts(file, (texts) => picturePages(texts, count))
  },
  verifyPdf: async (file: number, facts?: EditedFacts) => {
    const { verify } = await import("./redact/verify.ts")
    return withTexts(file, (texts) => verify(readWhole(file), texts, facts))
  },
}
export type PdfTasks = typeof pdfTasks

let readMany: ReadManyPages | undefined

/** A thread shares long work with others; without it all is done in one. */
export function shareWork(read: ReadManyPages): void {
  readMany = read
}

async function withTexts<T>(file: number, use: (texts: TextSource) => Promise<T>): Promise<T> {
  const texts = new TextSource(file, readMany)
  try {
    return await use(texts)
  } finally {
    await texts.close()
  }
}
