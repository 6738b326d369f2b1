import {
  AlignmentType,
  BorderStyle,
  type FileChild,
  HeadingLevel,
  type IParagraphOptions,
  Paragraph,
  Table,
  TableCell,
  TableRow,
  WidthType,
} from "docx"
import type { Token, Tokens } from "marked"
import { textRuns } from "../../../common/documents/textRuns.ts"
import { layOutColumns } from "./columnWidths.ts"
import { colors } from "./looks.ts"
import { CODE_FONT, inlineRuns, type PictureAt, type Style, textIn, typedText, withoutTags } from "./markdownRuns.ts"

// Spacing and indents in twentieths of a point.
const MAX_LEVEL = 4
const headings = [
  HeadingLevel.HEADING_1,
  HeadingLevel.HEADING_2,
  HeadingLevel.HEADING_3,
  HeadingLevel.HEADING_4,
  HeadingLevel.HEADING_5,
  HeadingLevel.HEADING_6,
]

/** What blocks stand in. */
export interface Place {
  readonly pictureAt: PictureAt
  /** Answers the name of a numbering for a list at a level, which begins with `start`. */
  readonly numberList: (level: number, start: number) => string
  /** Of lists. */
  readonly depth: number
  /** Whether a paragraph with this text runs from right to left here. */
  readonly isRightToLeft: (text: string) => boolean
}

/** The paragraphs and tables for blocks of Markdown. */
export async function blockChildren(blocks: readonly Token[], place: Place): Promise<FileChild[]> {
  const children: FileChild[] = []
  let rules = 0
  for (const block of blocks) {
    if (block.type === "hr") children.push(ruleOf(rules++))
    else children.push(...(await childrenOf(block as Tokens.Generic, place)))
  }
  return children
}

async function childrenOf(block: Tokens.Generic, place: Place): Promise<FileChild[]> {
  const written = (options: IParagraphOptions, where = place) => paragraphOf(block.tokens ?? [], where, options)
  switch (block.type) {
    case "space":
      return []
    case "heading":
      return [await written({ heading: headings[block.depth - 1]! }, onTop(place))]
    case "paragraph":
      return [await written({ spacing: { after: 120 } })]
    case "text":
      return [block.tokens ? await written({}) : plainParagraph(typedText(block.text), place)]
    case "code":
      return [...block.text.split("\n").map(codeLine), new Paragraph({ spacing: { after: 120 } })]
    case "blockquote":
      return quoteParagraphs(block as Tokens.Blockquote, place)
    case "list":
      return listParagraphs(block as Tokens.List, place)
    case "table":
      return [await tableOf(block as Tokens.Table, place), new Paragraph({ spacing: { after: 120 } })]
    case "html":
      return [plainParagraph(withoutTags(block.text).trim(), place)]
  }
  if (block.tokens?.length) return blockChildren(block.tokens, place)
  return block.text ? [plainParagraph(typedText(block.text), place)] : []
}

/** Of neighbours with equal borders Word draws only the last one, so that lines to sign on would be one line. */
function ruleOf(index: number): Paragraph {
  const bottom = { style: BorderStyle.SINGLE, size: 6, color: index % 2 ? "AAAAAB" : "AAAAAA", space: 1 }
  return new Paragraph({ border: { bottom }, spacing: { after: 160 } })
}

/** A heading may be a foreign name alone, and still stands on the side of the text below it. */
export const onTop = (place: Place): Place => ({
  ...place,
  isRightToLeft: (text) => place.isRightToLeft("") || place.isRightToLeft(text),
})

async function paragraphOf(
  tokens: readonly Token[],
  { pictureAt, isRightToLeft }: Place,
  options: IParagraphOptions,
  style: Style = {},
): Promise<Paragraph> {
  const rightToLeft = isRightToLeft(textIn(tokens))
  const children = await inlineRuns(tokens, { ...style, rightToLeft }, pictureAt)
  return new Paragraph({ ...options, ...(rightToLeft && { bidirectional: true }), children })
}

export function plainParagraph(text: string, { isRightToLeft }: Place, options: IParagraphOptions = {}): Paragraph {
  const rightToLeft = isRightToLeft(text)
  const children = textRuns(text, { rightToLeft })
  return new Paragraph({ ...options, ...(rightToLeft && { bidirectional: true }), children })
}

const codeLine = (line: string): Paragraph =>
  new Paragraph({
    shading: { fill: colors.codeLine },
    spacing: { before: 0, after: 0 },
    children: textRuns(line || " ", { font: CODE_FONT, size: 18 }),
  })

async function quoteParagraphs(quote: Tokens.Blockquote, place: Place): Promise<Paragraph[]> {
  if (quote.tokens.every((token) => token.type === "space" || token.type === "def")) return []
  const tokens = onLinesOfTheirOwn(quotedTexts(quote.tokens))
  const line = { style: BorderStyle.SINGLE, size: 12, color: "BFBFBF", space: 12 }
  const border = place.isRightToLeft(textIn(tokens)) ? { right: line } : { left: line }
  return [
    await paragraphOf(tokens, place, { indent: { left: 480 }, border, spacing: { after: 120 } }, { italics: true }),
  ]
}

/** A quote is one paragraph, which holds its paragraphs, the words of its headings and those of quotes within it. */
function quotedTexts(blocks: readonly Token[]): Token[][] {
  return blocks.flatMap((block) => {
    const inside = "tokens" in block ? (block.tokens ?? []) : []
    if (block.type === "paragraph") return [inside]
    return block.type === "heading" ? [plainTexts(inside)] : quotedTexts(inside)
  })
}

/** Without their formatting. */
const plainTexts = (tokens: readonly Token[]): Token[] =>
  tokens.flatMap((token) => ("tokens" in token && token.tokens ? plainTexts(token.tokens) : [token]))

/** The texts of one paragraph that were several, so that no sentence runs into the next. */
const onLinesOfTheirOwn = (texts: readonly Token[][]): Token[] =>
  texts.flatMap((tokens, index) => (index === 0 ? tokens : [{ type: "br", raw: "\n" }, ...tokens]))

async function listParagraphs(list: Tokens.List, place: Place): Promise<FileChild[]> {
  const level = Math.min(MAX_LEVEL, place.depth)
  const mark: IParagraphOptions = list.ordered
    ? { numbering: { reference: place.numberList(level, list.start === "" ? 1 : list.start), level } }
    : { bullet: { level } }
  const children: FileChild[] = []
  // All marks of a list stand on one side.
  const rightToLeft = place.isRightToLeft(textIn([list]))
  const inside = { ...place, depth: place.depth + 1, isRightToLeft: () => rightToLeft }
  for (const item of list.items) {
    const isText = ({ type }: Token) => type === "text" || type === "paragraph"
    const texts = item.tokens.filter(isText).map((token) => ("tokens" in token && token.tokens) || [token])
    const box = item.tokens.filter((token) => token.type === "checkbox")
    const others = item.tokens.filter((token) => !isText(token) && token.type !== "checkbox")
    const tokens = [...box, ...onLinesOfTheirOwn(texts)]
    children.push(await paragraphOf(tokens, inside, { ...mark, spacing: { after: 60 } }))
    children.push(...(await blockChildren(others, inside)))
  }
  return children
}

async function tableOf(table: Tokens.Table, place: Place): Promise<Table> {
  const { columnWidths, cellMargin, ...font } = layOutColumns(table)
  const cells = [table.header, ...table.rows].flat()
  const rightToLeft = place.isRightToLeft(cells.map(({ tokens }) => textIn(tokens)).join(" "))
  const inside = rightToLeft ? { ...place, isRightToLeft: () => true } : place
  const cell = ({ tokens }: Tokens.TableCell, column: number, style: Style = {}) => {
    const align = table.align[column]
    const options = align === "center" || align === "right" ? { alignment: AlignmentType[alignments[align]] } : {}
    return paragraphOf(tokens, inside, options, { ...style, ...font })
  }
  const rows = [
    new TableRow({
      tableHeader: true,
      children: await Promise.all(
        table.header.map(
          async (header, column) =>
            new TableCell({
              shading: { fill: colors.tableHeader },
              children: [await cell(header, column, { bold: true })],
            }),
        ),
      ),
    }),
  ]
  for (const row of table.rows)
    rows.push(
      new TableRow({
        children: await Promise.all(
          row.map(async (body, column) => new TableCell({ children: [await cell(body, column)] })),
        ),
      }),
    )
  const line = { style: BorderStyle.SINGLE, size: 4, color: "BFBFBF" }
  return new Table({
    rows,
    ...(rightToLeft && { visuallyRightToLeft: true }),
    borders: { top: line, bottom: line, left: line, right: line, insideHorizontal: line, insideVertical: line },
    width: { size: 100, type: WidthType.PERCENTAGE },
    columnWidths,
    margins: { top: 60, bottom: 60, left: cellMargin, right: cellMargin },
  })
}

const alignments = { center: "CENTER", right: "RIGHT" } as const
