import { withoutElements } from "./elements.ts"
import { buildParagraph, modelOf, personal } from "./newParagraph.ts"
import type { Paragraph } from "./paragraphs.ts"
import { type Revision, revisionTag } from "./revisions.ts"
import type { Splice } from "./splices.ts"
import { cellsOf, rowPropertiesIn, tableRows } from "./tableRows.ts"
import type { Extent } from "./units.ts"

/** Where a new paragraph stands beside another one. */
export type Insertion = "insert_after" | "insert_before"

/**
 * A table row with these texts beside the one that a paragraph ends or begins. It looks like the row above, unless that
 * is the first one, which is mostly a header. Nothing in a table of one column.
 */
export function planRow(
  xml: string,
  paragraphs: readonly Paragraph[],
  beside: Paragraph,
  op: Insertion,
  texts: readonly string[],
  revision: Revision,
): { splice: Splice; seen: readonly string[] } | undefined {
  const { rows, above, below, seenAt } = tableRows(xml)
  const paragraphsIn = ({ start, end }: Extent) => paragraphs.filter((one) => start < one.start && one.end < end)

  const own = rows.findLast(({ start, end }) => start < beside.start && beside.end < end)!
  const [before, behind] = op === "insert_after" ? [own, below(own)] : [above(own), own]
  const alike = [before, behind].filter((row) => row && cellsOf(xml, row).length === texts.length) as Extent[]
  const cells = cellsOf(xml, own).length
  if (alike.length === 0 && cells === 1) return undefined
  if (alike.length === 0)
    throw new Error(
      `a text with tabs beside a table row is a new row, with a tab between its cells. This text has ${texts.length} cells, and the row has ${cells}`,
    )

  const model = alike.at(above(alike[0]!) ? 0 : -1)!
  const seen: string[] = []
  const contents = cellsOf(xml, model).map((cell, index) => {
    const { column } = cell
    const text = texts[index]!
    const isWithin = !!behind && cellsOf(xml, behind).some((one) => one.column === column && one.isCovered)
    const over = isWithin || op === "insert_after" ? seenAt(before, column) : undefined
    const shared = over?.isMerged ? textOf(paragraphsIn(over)) : undefined
    const goesOn = shared !== undefined && (text === "" || text === shared)
    if (isWithin && !goesOn)
      throw new Error(
        `"${text}" would divide the merged cell "${shared}". Leave that cell of the new row empty, or add the row where the merged cell ends`,
      )
    seen.push(goesOn ? shared : text)
    const like = paragraphsIn(seenAt(model, column) ?? cell)
    const paragraph = like.find((one) => one.text.trim()) ?? like[0]!
    const content = buildParagraph(modelOf(xml, paragraph), goesOn ? "" : text, revision, revision.tracked)
    return `<w:tc>${mergedOrNot(cell.properties, goesOn)}${content}</w:tc>`
  })
  const added = revision.tracked ? `${revisionTag("w:ins", revision)}/>` : ""
  const { start, end } = rowPropertiesIn(xml, model)
  const properties = markedRow(withoutElements(xml.slice(start, end), ofModel), added)
  const beginning = xml.slice(model.start, start).replace(/^<[^>]*>/, "<w:tr>")
  const at = op === "insert_after" ? own.end : own.start
  return { splice: { start: at, end: at, text: `${beginning}${properties}${contents.join("")}</w:tr>` }, seen }
}

const textOf = (paragraphs: readonly Paragraph[]): string =>
  paragraphs
    .map(({ text }) => text)
    .join(" ")
    .trim()

/** The properties of a cell that the one above covers, or that is no part of a merged one. */
function mergedOrNot(properties: string, isCovered: boolean): string {
  const own = withoutElements(properties, new Set(["w:vMerge"]))
  return isCovered
    ? (own || "<w:tcPr></w:tcPr>").replace(
        /<w:tcPr>(?:\s*<w:(?:cnfStyle|tcW|gridSpan|hMerge)\b[^>]*\/>)*/,
        "$&<w:vMerge/>",
      )
    : own
}

const ofModel = new Set([...personal, "w:trPrChange", "w:tblHeader"])

/** The properties of a row with what becomes of it. Behind that stands only how they were before a tracked change. */
export function markedRow(properties: string, marker: string): string {
  const all = properties.replace(/^<w:trPr\s*\/?>|<\/w:trPr>$/g, "").replace(/(?=<w:trPrChange[\s>])|$/, () => marker)
  return all && `<w:trPr>${all}</w:trPr>`
}
