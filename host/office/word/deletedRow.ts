import { markedRow } from "./newRow.ts"
import type { Paragraph } from "./paragraphs.ts"
import { isOwnProposal, planTrackedParagraphDelete, type Revision, revisionTag } from "./revisions.ts"
import type { Splice } from "./splices.ts"
import { cellsOf, rowPropertiesIn, tableRows } from "./tableRows.ts"
import type { Extent } from "./units.ts"

/** Deletes the table row that a paragraph stands in, and with the last row the table. */
export function planDeletedRow(
  xml: string,
  paragraphs: readonly Paragraph[],
  within: Paragraph,
  revision: Revision,
): Splice[] {
  const { around, above, below } = tableRows(xml)
  const row = around(within)
  // Rows that go too need no text.
  let next = below(row)
  const tracked = revision.tracked && !isOwnProposal(xml.slice(row.start, row.end), revision)
  while (tracked && next && isDeleted(xml, next)) next = below(next)
  const covered = next ? cellsOf(xml, next).filter(({ isCovered }) => isCovered) : []
  /** Merged cells that begin here, and those below that they cover. */
  const shared = cellsOf(xml, row).flatMap((cell) => {
    const other = cell.isCovered ? undefined : covered.find(({ column }) => column === cell.column)
    return other ? [{ cell, other }] : []
  })
  if (!tracked) {
    const isOnly = !next && !above(row)
    const start = isOnly ? xml.lastIndexOf("<w:tbl>", row.start) : row.start
    const end = isOnly ? xml.indexOf("</w:tbl>", row.end) + "</w:tbl>".length : row.end
    const moved = shared.map(({ cell, other }) => ({ ...other, text: xml.slice(cell.start, cell.end) }))
    return [{ start, end, text: "" }, ...moved]
  }
  if (isDeleted(xml, row)) return []
  if (shared.length > 0) throw new Error(SHARED)
  const all = paragraphs.filter(({ start, end, selfClosed }) => row.start < start && end < row.end && !selfClosed)
  // Those in a text box go with the paragraph that holds it.
  const outer = all.filter((one) => !all.some(({ start, end }) => start < one.start && one.end < end))
  const { start, end } = rowPropertiesIn(xml, row)
  const properties = markedRow(xml.slice(start, end), `${revisionTag("w:del", revision)}/>`)
  return [
    { start, end, text: properties },
    ...outer.flatMap((paragraph) => planTrackedParagraphDelete(xml, paragraph, revision)),
  ]
}

const SHARED =
  "a merged cell begins in that row, and the rows below share it. A tracked change can't move its text on to them. Delete those rows first, or give that row the texts of the next one and delete the next one instead"

function isDeleted(xml: string, row: Extent): boolean {
  const { start, end } = rowPropertiesIn(xml, row)
  return /<w:del\s/.test(xml.slice(start, end))
}
