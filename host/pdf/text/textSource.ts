import type { PDFiumDocument, PDFiumPage } from "@hyzyla/pdfium"
import type { PDFDocumentProxy } from "pdfjs-dist"
import { readWhole } from "../../files/readWhole.ts"
import { loadPdfium } from "../pdfium.ts"
import { openPdfText } from "../pdfjs.ts"
import { severalAtOnce } from "../severalAtOnce.ts"
import { PageGlyphs } from "./glyphs.ts"
import { layerOf, type PageTextLayer, readRuns } from "./textLayer.ts"
import type { PdfTextRun } from "./textRun.ts"

/** Reads the texts of many pages at once, in the order of their numbers. */
export type ReadManyPages = (file: number, pages: readonly number[]) => Promise<(PdfTextRun[] | undefined)[]>

const MANY = 40

/** The texts of one file's pages, each of which is read once and only when it is asked for. */
export class TextSource {
  readonly #file: number
  readonly #readMany: ReadManyPages | undefined
  readonly #layers = new Map<number, PageTextLayer>()
  #document: Promise<PDFDocumentProxy> | undefined
  #drawing: Promise<PDFiumDocument> | undefined

  constructor(file: number, readMany?: ReadManyPages) {
    this.#file = file
    this.#readMany = readMany
  }

  async layersOf(pages: readonly number[]): Promise<PageTextLayer[]> {
    const missing = pages.filter((page) => !this.#layers.has(page))
    if (missing.length >= MANY && this.#readMany) {
      const runs = await this.#readMany(this.#file, missing)
      for (const [index, page] of missing.entries()) this.#layers.set(page, layerOf(runs[index]))
    }
    const left = missing.filter((page) => !this.#layers.has(page))
    if (left.length > 0) {
      this.#document ??= openPdfText(readWhole(this.#file))
      const runs = await severalAtOnce(left, async (page) => readRuns(await this.#document!, page))
      for (const [index, page] of left.entries()) this.#layers.set(page, layerOf(runs[index]))
    }
    return pages.map((page) => this.#layers.get(page)!)
  }

  /** Whoever asks for them disposes of them. */
  async glyphsOf(page: number): Promise<PageGlyphs> {
    return new PageGlyphs(await this.drawingOf(page))
  }

  /** The page for the rasteriser. Drawing it ends its use. */
  async drawingOf(page: number): Promise<PDFiumPage> {
    this.#drawing ??= loadPdfium().then((library) => library.loadDocument(readWhole(this.#file)))
    return (await this.#drawing).getPage(page - 1)
  }

  async close(): Promise<void> {
    const drawing = await this.#drawing?.catch(() => undefined)
    drawing?.destroy()
    await (await this.#document?.catch(() => undefined))?.loadingTask.destroy()
  }
}

/** The texts of some pages, for whoever shares the work between threads. */
export async function readRunsOf(file: number, pages: readonly number[]): Promise<(PdfTextRun[] | undefined)[]> {
  const document = await openPdfText(readWhole(file))
  try {
    return await severalAtOnce(pages, (page) => readRuns(document, page))
  } finally {
    await document.loadingTask.destroy()
  }
}
