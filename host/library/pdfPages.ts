import { open, stat } from "node:fs/promises"
import { docShellHtml } from "../../common/documents/previewPages.ts"
import { messageOf } from "../../common/failure.ts"
import type { PdfThread } from "../pdf/thread.ts"
import { errorNote } from "./docRender.ts"
import { keepNewest } from "./keepNewest.ts"

const PDF_MAX_PAGES = 80
const PDF_SCALE = 1.6
const PDF_CACHE_CAP = 160

export interface PdfPages {
  /** A page that loads the pictures of the document's pages as they are scrolled to. `pageUrl` counts from 0. */
  pdfShellHtml(file: string, title: string, pageUrl: (page: number) => string): Promise<string>
  /** One page as PNG, counted from 0; null past the last one. Rejects when the file cannot be drawn. */
  renderPdfPagePng(file: string, page: number): Promise<Uint8Array | null>
}

export function createPdfPages(thread: Pick<PdfThread, "call">): PdfPages {
  /** In the order of their last use. */
  const pictures = new Map<string, Uint8Array>()

  async function withFile<T>(file: string, use: (descriptor: number) => Promise<T>): Promise<T> {
    await using opened = await open(file)
    return await use(opened.fd)
  }
  const pdfPageCount = (file: string) => withFile(file, (descriptor) => thread.call("countPages", [descriptor]))

  async function body(file: string, pageUrl: (page: number) => string): Promise<string> {
    try {
      const count = await pdfPageCount(file)
      const shown = Math.min(count, PDF_MAX_PAGES)
      const pages = Array.from(
        { length: shown },
        (_, page) =>
          `<div class="pmr-pdf-page"><img loading="lazy" alt="Page ${page + 1}" src="${pageUrl(page)}"></div>`,
      )
      const rest = `<div class="pmr-pdf-more">Showing the first ${shown} of ${count} pages.</div>`
      return pages.join("") + (count > shown ? rest : "")
    } catch (error) {
      return errorNote(`Could not open this PDF: ${messageOf(error)}`)
    }
  }

  return {
    async pdfShellHtml(file, title, pageUrl) {
      return docShellHtml(title, "pmr-doc-pdf", `<div class="pmr-pdf-doc">${await body(file, pageUrl)}</div>`)
    },

    async renderPdfPagePng(file, wanted) {
      const page = Math.max(0, Math.trunc(wanted) || 0)
      const { mtimeMs } = await stat(file)
      const key = `${file}:${mtimeMs}:${page}`
      let picture = pictures.get(key)
      if (!picture) {
        if (page >= (await pdfPageCount(file))) return null
        picture = await withFile(file, (descriptor) => thread.call("drawPage", [descriptor, page + 1, PDF_SCALE]))
      }
      keepNewest(pictures, key, picture, PDF_CACHE_CAP)
      return picture
    },
  }
}
