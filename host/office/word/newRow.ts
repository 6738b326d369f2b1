import type { DocxEditOp } from "./docxEdit.ts"
import { withoutElements } from "./elements.ts"
import { buildParagraph, modelOf, personal } from "./newParagraph.ts"
import type { Paragraph } from "./paragraphs.ts"
import { type Revision, revisionTag } from "./revisions.ts"
import { applySplices } from "./splices.ts"
import type { Extent } from "./units.ts"

interface Row extends Extent {
  /** One for each cell. */
  readonly paragraphs: readonly Paragraph[]
}

/** The table row that ends with a paragraph, when each of its cells holds just one, and the row below it. */
export function rowsFrom(xml: string, paragraphs: readonly Paragraph[], last: Paragraph): Row[] {
  const rows = extentsOfRows(xml)
    .map((extent) => ({
      ...extent,
      paragraphs: paragraphs.filter(({ start, end }) => extent.start < start && end < extent.end),
    }))
    .filter(({ paragraphs }) => paragraphs.every(({ cell }, index) => cell.endsWith(`C${index + 1}`)))
  const row = rows.find((one) => one.paragraphs.at(-1) === last)
  if (!row || row.paragraphs.length < 2) return []
  const next = rows.find(({ start }) => start >= row.end && !/<w:p[\s>]|<\/w:tbl>/.test(xml.slice(row.end, start)))
  return next?.paragraphs.length === row.paragraphs.length ? [row, next] : [row]
}

export function extentsOfRows(xml: string): Extent[] {
  const rows: Extent[] = []
  const open: number[] = []
  for (const { 0: tag, index } of xml.matchAll(/<w:tr(?:\s[^>]*)?>|<\/w:tr>/g))
    if (!tag.startsWith("</")) open.push(index)
    else if (open.length > 0) rows.push({ start: open.pop()!, end: index + tag.length })
  return rows
}

/**
 * What the first edits insert one after the other, when it is one text for each cell. Nobody means them to stand on top of
 * each other in the last one.
 */
export function textsForRow(cells: number, edits: readonly DocxEditOp[]): string[] | undefined {
  const texts: string[] = []
  for (const { insert_after, paragraph } of edits.slice(0, cells)) {
    const place = Number(paragraph) - Number(edits[0]!.paragraph)
    if (typeof insert_after !== "string" || !(place >= 0 && place <= texts.length)) return undefined
    texts.splice(place, 0, insert_after)
  }
  return texts.length === cells ? texts : undefined
}

const HEAD = /^(<w:tr(?:\s[^>]*)?>\s*(?:<w:tblPrEx>.*?<\/w:tblPrEx>\s*)?)(?:<w:trPr\s*\/>|<w:trPr>(.*?)<\/w:trPr>)?/s
const ofModel = new Set([...personal, "w:tblHeader"])

/** A row that looks like `model`. */
export function buildRow(xml: string, model: Row, texts: readonly string[], revision: Revision): string {
  const splices = model.paragraphs.map((paragraph, index) => ({
    start: paragraph.start,
    end: paragraph.end,
    text: buildParagraph(modelOf(xml, paragraph), texts[index]!, revision, revision.tracked),
  }))
  const added = revision.tracked ? `${revisionTag("w:ins", revision)}/>` : ""
  const row = withRowProperties(
    applySplices(xml, splices, model.start, model.end),
    (all) => withoutElements(all, ofModel) + added,
  )
  return row.replace(/^<[^>]*>/, (tag) => tag.replace(/\s\w+:(?:paraId|textId)="\w*"/g, ""))
}

export const withRowProperties = (row: string, change: (properties: string) => string): string =>
  row.replace(HEAD, (_, start: string, properties = "") => {
    const all = change(properties)
    return start + (all && `<w:trPr>${all}</w:trPr>`)
  })
