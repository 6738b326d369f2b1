import { markedRow } from "./newRow.ts"
import { type Revision, revisionTag } from "./revisions.ts"
import { applySplices, type Splice } from "./splices.ts"
import { cellsOf, rowPropertiesIn, tableRows } from "./tableRows.ts"

/**
 * Stands in the start tag of a paragraph that a call deletes, until its end. The number of the paragraph stays as it is
 * till then, though it may be the last one of a table row.
 */
export const GONE = ' pmr-gone=""'
/** Likewise for the empty paragraph of a cell that gets a text after it, which would be a blank line above that. */
export const FILLED = ' pmr-filled=""'
const FILLED_PARAGRAPH = new RegExp(
  `<w:p${FILLED}[^>]*(?:/>|(?<!/)>(?:(?!</w:p>|<w:(?:bookmark|comment|perm|fld)).)*</w:p>)(?=\\s*<w:p[\\s>])`,
  "gs",
)
export const withoutFilled = (xml: string): string =>
  xml.includes(FILLED) ? xml.replace(FILLED_PARAGRAPH, "").replaceAll(FILLED, "") : xml

/** Numbers the merged cells of the tables till the end of a call. A row can go, and its merged cell begin in the next. */
export function withMergeNumbers(xml: string): string {
  let number = 0
  return xml.replace(/<w:vMerge(?=\s+w:val="restart")/g, (tag) => `${tag} pmr-merge="${number++}"`)
}
const MERGE_NUMBER = / pmr-merge="\d+"/g

const SHARED_CELL =
  "a merged cell begins in a table row whose paragraphs were all deleted, and the rows below share it. Give that row the texts of the next one that stays, and delete that one instead."

const PARAGRAPH = /<w:p(?=[\s>/])/g
const NEAR = 200
const WITHOUT_ROWS = /<w:tbl>(?:(?!<w:tr[\s>]|<w:tbl>).)*?<\/w:tbl>/gs

/**
 * Deletes the table rows of which all paragraphs were deleted. A merged cell that begins there has its last whole text
 * among the `formers` from the next row on. Answers whether there was one, and whether no other cell was left empty.
 */
export function withoutEmptiedRows(
  xml: string,
  formers: readonly string[],
  revision: Revision,
): { xml: string; isClean: boolean; hasMoved: boolean } {
  if (!xml.includes(GONE)) return { xml: xml.replace(MERGE_NUMBER, ""), isClean: true, hasMoved: false }
  const splices: Splice[] = []
  const { rows, below, seenAt } = tableRows(xml)
  for (const { start, end } of rows) {
    const row = xml.slice(start, end)
    const isEmptied = row.match(PARAGRAPH)?.length === row.split(GONE).length - 1
    // A table of one row is mostly a box for a text, and nobody has asked for that to go.
    const isBox =
      !/<\/w:tr>\s*$/.test(xml.slice(0, start).slice(-NEAR)) && !/^\s*<w:tr[\s>]/.test(xml.slice(end, end + NEAR))
    if (!isEmptied || isBox || start < (splices.at(-1)?.end ?? 0)) continue
    const mark = () => `${revisionTag("w:del", revision)}/>`
    const { start: from, end: to } = rowPropertiesIn(xml, { start, end })
    const marked = () => xml.slice(start, from) + markedRow(xml.slice(from, to), mark()) + xml.slice(to, end)
    splices.push({ start, end, text: revision.tracked ? marked() : "" })
  }
  const goes = (at: number) => splices.some(({ start, end }) => start <= at && at < end)
  const moved: Splice[] = []
  for (const row of splices.map(below))
    for (const { start, end, column, isCovered } of row && !goes(row.start) ? cellsOf(xml, row) : []) {
      const first = isCovered ? seenAt(row, column)! : undefined
      if (!first || !goes(first.start)) continue
      const [number] = first.properties.match(MERGE_NUMBER) ?? []
      if (!number || revision.tracked) throw new Error(SHARED_CELL)
      const text = formers.map((former) => cellNumbered(former, number)).findLast((cell) => !cell.includes(GONE))!
      moved.push({ start, end, text })
    }
  const left = applySplices(xml, [...splices, ...moved])
  const whole = splices.length > 0 && !revision.tracked ? left.replace(WITHOUT_ROWS, "") : left
  return {
    xml: whole.replaceAll(GONE, "").replace(MERGE_NUMBER, ""),
    isClean: !whole.includes(GONE),
    hasMoved: moved.length > 0,
  }
}

function cellNumbered(xml: string, number: string): string {
  const cells = tableRows(xml).rows.flatMap((row) => cellsOf(xml, row))
  const { start, end } = cells.find(({ properties }) => properties.includes(number))!
  return xml.slice(start, end)
}
