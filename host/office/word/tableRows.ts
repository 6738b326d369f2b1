import { findCloseIdx, scanTags } from "./tags.ts"
import type { Extent } from "./units.ts"

export interface Cell extends Extent {
  /** Its start tag and its properties, as written. */
  readonly head: string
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
  return { rows: byStart, above, below, seenAt }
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
  for (let at = 0; at < tags.length; at++) {
    const { name, closing, start, end } = tags[at]!
    const close = name === "w:tc" && !closing ? findCloseIdx(tags, at, name) : -1
    if (close < 0) continue
    const [properties = ""] = /^\s*<w:tcPr>.*?<\/w:tcPr>/s.exec(text.slice(end, tags[close]!.end)) ?? []
    const merge = /<w:vMerge\b[^>]*>/.exec(properties)?.[0]
    cells.push({
      start: row.start + start,
      end: row.start + tags[close]!.end,
      head: text.slice(start, end),
      properties,
      column,
      isMerged: !!merge,
      isCovered: !!merge && !merge.includes('"restart"'),
    })
    column += Number(/<w:gridSpan\s+w:val="(\d+)"/.exec(properties)?.[1] ?? 1)
    at = close
  }
  return cells
}
