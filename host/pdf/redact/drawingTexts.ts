import { type PDFDocument, PDFName, PDFPageLeaf, type PDFRef, PDFStream } from "@cantoo/pdf-lib"
import { savePdf } from "../document.ts"
import { openPdfText } from "../pdfjs.ts"
import { layerOf, readRuns } from "../text/textLayer.ts"
import type { PdfTextRun } from "../text/textRun.ts"
import { contentOf } from "./streams.ts"

/** The texts of drawings that stand outside the content of pages, as `runsOfDrawings` reads them. */
export async function textsOfDrawings(
  document: PDFDocument,
  drawings: readonly PDFRef[],
): Promise<Map<PDFRef, string | undefined>> {
  const texts = [...(await runsOfDrawings(document, drawings))].map(([drawing, runs]) => {
    const readings = runs && layerOf(runs).readings.map(({ text }) => text)
    return [drawing, readings?.join("\n")] as const
  })
  return new Map(texts)
}

/** What the reader leaves out is what stands outside its page. */
const ANYWHERE = [-100_000, -100_000, 100_000, 100_000]

/**
 * What drawings write that stand outside the content of pages, such as those of form fields. They need their typefaces,
 * so each becomes a page, which can be read like any other; nothing for one that can't. The document is of no use afterwards.
 */
export async function runsOfDrawings(
  document: PDFDocument,
  drawings: readonly PDFRef[],
): Promise<Map<PDFRef, PdfTextRun[] | undefined>> {
  const { context, catalog } = document
  const found = new Map<PDFRef, PdfTextRun[] | undefined>(drawings.map((drawing) => [drawing, []]))
  const written = [...found.keys()].filter((drawing) => mayHaveText(context.lookup(drawing, PDFStream)))
  if (written.length === 0) return found
  const tree = context.nextRef()
  const pages = written.map((drawing) => {
    const page = PDFPageLeaf.withContextAndParent(context, tree)
    const resources = context.lookup(drawing, PDFStream).dict.get(PDFName.Resources)
    if (resources) page.set(PDFName.Resources, resources)
    page.set(PDFName.Contents, drawing)
    return context.register(page)
  })
  context.assign(tree, context.obj({ Type: "Pages", Kids: pages, Count: pages.length, MediaBox: ANYWHERE }))
  catalog.set(PDFName.of("Pages"), tree)
  const reader = await openPdfText(await savePdf(document))
  try {
    for (const [index, drawing] of written.entries()) found.set(drawing, await readRuns(reader, index + 1))
    return found
  } finally {
    await reader.loadingTask.destroy()
  }
}

/** Whether it writes something or draws another drawing. */
function mayHaveText(drawing: PDFStream): boolean {
  const content = contentOf(drawing)
  return !content || /T[jJ]|Do|['"]/.test(Buffer.from(content).toString("latin1"))
}
