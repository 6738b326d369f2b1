import { PDFDict, type PDFDocument, PDFName, PDFPageLeaf, type PDFRef, PDFStream } from "@cantoo/pdf-lib"
import { loadPdf, savePdf } from "../document.ts"
import { openPdfText } from "../pdfjs.ts"
import { containersOf } from "../references.ts"
import { layerOf, readRuns } from "../text/textLayer.ts"
import { pageContents, textOf } from "./forgetWordings.ts"
import { contentOf, isDrawing, isMachinery, isPhotograph, isPicture, propertyTexts } from "./streams.ts"
import type { Wordings } from "./wordings.ts"

/**
 * The words that are anywhere in a file beside the texts of its pages: in what fields and comments show, in names, titles,
 * descriptions, bookmarks and attachments, whether or not the document still refers to them.
 */
export async function searchFile(bytes: Uint8Array, wordings: Wordings): Promise<Set<string>> {
  const found: string[] = []
  const document = await loadPdf(bytes)
  const { context } = document
  const containers = containersOf(context)
  for (const container of containers) {
    const values = container instanceof PDFDict ? container.values() : container.asArray()
    for (const value of values) found.push(...wordings.in(textOf(value) ?? ""))
    if (container instanceof PDFDict) found.push(...wordings.in(givenNames(container).join("\n")))
  }

  const contents = pageContents(containers)
  const drawings: PDFRef[] = []
  for (const [ref, object] of context.enumerateIndirectObjects()) {
    if (!(object instanceof PDFStream)) continue
    if (isPicture(object)) {
      // Photographs tell in words who took them and where.
      if (isPhotograph(object)) found.push(...wordings.inBytes(object.getContents()))
      continue
    }
    const content = contentOf(object)
    if (!content || isMachinery(object, content)) continue
    if (isDrawing(object) && Buffer.from(content).toString("latin1").match(/T[jJ]/)) drawings.push(ref)
    if (isDrawing(object) || contents.has(object)) found.push(...wordings.in(propertyTexts(content).join("\n")))
    else found.push(...wordings.inBytes(content))
  }
  for (const text of await textsOfDrawings(document, drawings)) found.push(...wordings.in(text))
  return new Set(found)
}

/** Names are the format's own words, but for these. */
function givenNames(dict: PDFDict): string[] {
  const values = ["V", "DV", "AS", "Dest"].map((key) => dict.lookup(PDFName.of(key)))
  const places = dict.lookup(PDFName.of("Dests"))
  const names = [...values, ...(places instanceof PDFDict ? places.keys() : [])]
  return names.filter((name) => name instanceof PDFName).map((name) => name.decodeText())
}

/** Their texts need their typefaces, so each becomes a page, which can be read like any other. */
async function textsOfDrawings(document: PDFDocument, drawings: readonly PDFRef[]): Promise<string[]> {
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
  const texts = await openPdfText(await savePdf(document))
  try {
    const found: string[] = []
    for (let page = 1; page <= pages.length; page++) found.push(layerOf(await readRuns(texts, page)).raw)
    return found
  } finally {
    await texts.loadingTask.destroy()
  }
}
