import { withoutElements } from "./elements.ts"
import type { Paragraph } from "./paragraphs.ts"
import { findCloseIdx, scanTags } from "./tags.ts"
import { type Extent, extentOf } from "./units.ts"

export interface Cell extends Extent {
  /** Without the changes that others have made to them. */
  readonly properties: string
  readonly column: number
  /** With others above or below it. */
  readonly isMerged: boolean
  readonly isCovered: boolean
}

/** The rows of all tables, and how they lie to each other. */
export function tableRows(xml: string) {
  const rows = extentsOfRows(xml)
  const byStart = rows.toSorted((a, b) => a.start - b.start)
  const areBeside = (one: Extent, next: Extent) => !/<w:p[\s>]|<\/w:tbl>/.test(xml.slice(one.end, next.start))
  const above = (row: Extent): Extent | undefined => {
    const last = rows.findLast(({ end }) => end <= row.start)
    return last && areBeside(last, row) ? last : undefined
  }
  const below = (row: Extent): Extent | undefined => {
    const next = byStart.find(({ start }) => start >= row.end)
    return next && areBeside(row, next) ? next : undefined
  }
  /** The cell whose text is seen at a place of a row. */
  const seenAt = (row: Extent | undefined, column: number): Cell | undefined => {
    const cell = row && cellsOf(xml, row).find((one) => one.column === column)
    return cell?.isCovered ? (seenAt(above(row!), column) ?? cell) : cell
  }
  /** The row that a paragraph stands in. */
  const around = ({ index, start, end }: Paragraph): Extent => {
    const row = byStart.findLast((one) => one.start < start && end < one.end)
    if (!row) throw new Error(`paragraph ${index} stands in no table`)
    return row
  }
  return { around, above, below, seenAt }
}

/** In the order of their ends, so that those within others come first. */
function extentsOfRows(xml: string): Extent[] {
  const rows: Extent[] = []
  const open: number[] = []
  for (const { 0: tag, index } of xml.matchAll(/<w:tr(?:\s[^>]*)?>|<\/w:tr>/g))
    if (!tag.startsWith("</")) open.push(index)
    else if (open.length > 0) rows.push({ start: open.pop()!, end: index + tag.length })
  return rows
}

export function cellsOf(xml: string, row: Extent): Cell[] {
  const text = xml.slice(row.start, row.end)
  const tags = scanTags(text)
  const cells: Cell[] = []
  let column = 0
  let depth = 0
  let first = 0
  for (const [at, { name, closing, selfClosing, end }] of tags.entries()) {
    if (name !== "w:tc" || selfClosing) continue
    if (!closing && depth++ === 0) first = at
    if (!closing || --depth > 0) continue
    const { name: next, selfClosing: isEmpty } = tags[first + 1]!
    const written = next === "w:tcPr" && !isEmpty ? extentOf(tags, first + 1) : { start: 0, end: 0 }
    const properties = withoutElements(text.slice(written.start, written.end), CHANGES)
    const merge = /<w:vMerge\b[^>]*>/.exec(properties)?.[0]
    cells.push({
      start: row.start + tags[first]!.start,
      end: row.start + end,
      properties,
      column,
      isMerged: !!merge,
      isCovered: !!merge && !merge.includes('"restart"'),
    })
    column += Number(/<w:gridSpan\s+w:val="(\d+)"/.exec(properties)?.[1] ?? 1)
  }
  return cells
}

/** Where the properties of a row stand, or would have to. */
export function rowPropertiesIn(xml: string, { start: from, end: to }: Extent): Extent {
  const tags = scanTags(xml.slice(from, to))
  // What the row has of its own instead of the table's look comes first.
  const at = tags[1]!.name === "w:tblPrEx" ? Math.max(1, findCloseIdx(tags, 1, "w:tblPrEx")) + 1 : 1
  const { name, start } = tags[at]!
  const { end } = name === "w:trPr" ? extentOf(tags, at) : { end: start }
  return { start: from + start, end: from + end }
}

/** What others have done to a cell as tracked changes. */
const CHANGES = new Set(["w:cellIns", "w:cellDel", "w:cellMerge", "w:tcPrChange"])
