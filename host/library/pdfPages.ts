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

  const newestFirst = createNewestFirst()

  async function withFile<T>(file: string, use: (descriptor: number) => Promise<T>): Promise<T> {
    await using opened = await open(file)
    return await use(opened.fd)
  }
  const pdfPageCount = (file: string) => withFile(file, (descriptor) => thread.call("countPages", [descriptor]))

  async function body(file: string, pageUrl: (page: number) => string): Promise<string> {
    try {
      const { count, sizes } = await withFile(file, (descriptor) =>
        thread.call("pageSizes", [descriptor, PDF_MAX_PAGES]),
      )
      // Without its size each picture would be nothing high at first, and all of them in view.
      const pages = sizes.map(({ width, height }, page) => {
        const [w, h] = [width, height].map((length) => Math.round(length * PDF_SCALE))
        const picture = `<img loading="lazy" alt="Page ${page + 1}" width="${w}" height="${h}" src="${pageUrl(page)}">`
        return `<div class="pmr-pdf-page">${picture}</div>`
      })
      const rest = `<div class="pmr-pdf-more">Showing the first ${sizes.length} of ${count} pages.</div>`
      return pages.join("") + (count > sizes.length ? rest : "")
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
        picture = await newestFirst(() =>
          withFile(file, (descriptor) => thread.call("drawPage", [descriptor, page + 1, PDF_SCALE])),
        )
      }
      keepNewest(pictures, key, picture, PDF_CACHE_CAP)
      return picture
    },
  }
}

/** Requests of one moment belong together. */
const MOMENT_MS = 10

/**
 * Does one thing after the other, and what was asked for last before all else: that is what somebody looks at now, where
 * the rest was only scrolled past.
 */
function createNewestFirst() {
  const waiting: { readonly at: number; start(): void }[] = []
  let isBusy = false
  return async <T>(work: () => Promise<T>): Promise<T> => {
    if (isBusy) await new Promise<void>((start) => waiting.push({ at: Date.now(), start }))
    isBusy = true
    try {
      return await work()
    } finally {
      const newest = waiting.at(-1)
      const first = waiting.findIndex(({ at }) => newest && at >= newest.at - MOMENT_MS)
      const [next] = newest ? waiting.splice(first, 1) : []
      if (next) next.start()
      else isBusy = false
    }
  }
}
