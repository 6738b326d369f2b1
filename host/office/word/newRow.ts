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

/** Where a new paragraph stands beside another one. */
export type Insertion = "insert_after" | "insert_before"

/**
 * The table row that ends or begins with a paragraph, when each of its cells holds just one, and the row that a new one
 * beside it looks like: the one above, unless that is the first, which is mostly a header.
 */
export function rowBeside(xml: string, paragraphs: readonly Paragraph[], beside: Paragraph, op: Insertion) {
  const extents = extentsOfRows(xml)
  const rows: Row[] = extents
    .map((extent) => ({
      ...extent,
      paragraphs: paragraphs.filter(({ start, end }) => extent.start < start && end < extent.end),
    }))
    .filter(({ paragraphs }) => paragraphs.every(({ cell }, index) => cell.endsWith(`C${index + 1}`)))
  const isAfter = op === "insert_after"
  const row = rows.find((one) => one.paragraphs.at(isAfter ? -1 : 0) === beside)
  if (!row || row.paragraphs.length < 2) return undefined
  const follows = (one: Extent, next: Extent) =>
    one.end <= next.start && !/<w:p[\s>]|<\/w:tbl>/.test(xml.slice(one.end, next.start))
  const around = isAfter ? [row, rows.find((one) => follows(row, one))] : [rows.find((one) => follows(one, row)), row]
  const alike = around.filter((one) => one?.paragraphs.length === row.paragraphs.length) as Row[]
  const isBelowOthers = extents.some((one) => follows(one, alike[0]!))
  return { row, model: alike.at(isBelowOthers ? 0 : -1)! }
}

export function extentsOfRows(xml: string): Extent[] {
  const rows: Extent[] = []
  const open: number[] = []
  for (const { 0: tag, index } of xml.matchAll(/<w:tr(?:\s[^>]*)?>|<\/w:tr>/g))
    if (!tag.startsWith("</")) open.push(index)
    else if (open.length > 0) rows.push({ start: open.pop()!, end: index + tag.length })
  return rows
}

/** What the first edits insert one after the other, when it is one text for each cell. */
export function textsForRow(cells: number, edits: readonly DocxEditOp[], op: Insertion): string[] | undefined {
  const first = Number(edits[0]!.paragraph)
  const texts = edits
    .slice(0, cells)
    .flatMap((edit, index) => (Number(edit.paragraph) === first + index ? (edit[op] ?? []) : []))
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
