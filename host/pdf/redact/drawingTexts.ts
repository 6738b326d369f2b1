import { type PDFDocument, PDFName, PDFPageLeaf, type PDFRef, PDFStream } from "@cantoo/pdf-lib"
import { savePdf } from "../document.ts"
import { openPdfText } from "../pdfjs.ts"
import { layerOf, readRuns } from "../text/textLayer.ts"

/**
 * The texts of drawings that stand outside the content of pages, such as those of form fields. They need their typefaces,
 * so each becomes a page, which can be read like any other; nothing for one that can't. The document is of no use afterwards.
 */
export async function textsOfDrawings(
  document: PDFDocument,
  drawings: readonly PDFRef[],
): Promise<(string | undefined)[]> {
  if (drawings.length === 0) return []
  const { context, catalog } = document
  const tree = context.nextRef()
  const pages = drawings.map((drawing) => {
    const page = PDFPageLeaf.withContextAndParent(context, tree)
    const resources = context.lookup(drawing, PDFStream).dict.get(PDFName.Resources)
    if (resources) page.set(PDFName.Resources, resources)
    page.set(PDFName.Contents, drawing)
    return context.register(page)
  })
  context.assign(tree, context.obj({ Type: "Pages", Kids: pages, Count: pages.length }))
  catalog.set(PDFName.of("Pages"), tree)
  const reader = await openPdfText(await savePdf(document))
  try {
    const texts: (string | undefined)[] = []
    for (let page = 1; page <= pages.length; page++) {
      const runs = await readRuns(reader, page)
      texts.push(runs && layerOf(runs).raw)
    }
    return texts
  } finally {
    await reader.loadingTask.destroy()
  }
}
