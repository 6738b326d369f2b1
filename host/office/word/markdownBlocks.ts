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
  TextRun,
  WidthType,
} from "docx"
import type { Token, Tokens } from "marked"
import type { ReadPicture } from "../pictures.ts"
import { layOutColumns } from "./columnWidths.ts"
import { CODE_FONT, inlineRuns, typedText, withoutTags } from "./markdownRuns.ts"

// Spacing and indents in twentieths of a point.
export const ORDERED_NUMBERING = "pmr-ordered"
const MAX_LEVEL = 4
const headings = [
  HeadingLevel.HEADING_1,
  HeadingLevel.HEADING_2,
  HeadingLevel.HEADING_3,
  HeadingLevel.HEADING_4,
  HeadingLevel.HEADING_5,
  HeadingLevel.HEADING_6,
]

/** The paragraphs and tables for blocks of Markdown, at a depth of lists. */
export async function blockChildren(
  blocks: readonly Token[],
  readPicture: ReadPicture,
  depth: number,
): Promise<FileChild[]> {
  const children: FileChild[] = []
  for (const block of blocks) children.push(...(await childrenOf(block as Tokens.Generic, readPicture, depth)))
  return children
}

async function childrenOf(block: Tokens.Generic, readPicture: ReadPicture, depth: number): Promise<FileChild[]> {
  const runs = (style = {}) => inlineRuns(block.tokens ?? [], style, readPicture)
  switch (block.type) {
    case "space":
      return []
    case "heading":
      return [new Paragraph({ heading: headings[block.depth - 1]!, children: await runs() })]
    case "paragraph":
      return [new Paragraph({ spacing: { after: 120 }, children: await runs() })]
    case "text":
      return [new Paragraph({ children: block.tokens ? await runs() : [new TextRun(typedText(block.text))] })]
    case "code":
      return [...block.text.split("\n").map(codeLine), new Paragraph({ spacing: { after: 120 } })]
    case "blockquote":
      return quoteParagraphs(block as Tokens.Blockquote, readPicture)
    case "hr": {
      const bottom = { style: BorderStyle.SINGLE, size: 6, color: "AAAAAA", space: 1 }
      return [new Paragraph({ border: { bottom }, spacing: { after: 160 } })]
    }
    case "list":
      return listParagraphs(block as Tokens.List, readPicture, depth)
    case "table":
      return [await tableOf(block as Tokens.Table, readPicture), new Paragraph({ spacing: { after: 120 } })]
    case "html":
      return [new Paragraph({ children: [new TextRun(withoutTags(block.text).trim())] })]
  }
  if (block.tokens?.length) return blockChildren(block.tokens, readPicture, depth)
  return block.text ? [new Paragraph({ children: [new TextRun(typedText(block.text))] })] : []
}

const codeLine = (line: string): Paragraph =>
  new Paragraph({
    shading: { fill: "F6F6F6" },
    spacing: { before: 0, after: 0 },
    children: [new TextRun({ text: line || " ", font: CODE_FONT, size: 18 })],
  })

async function quoteParagraphs(quote: Tokens.Blockquote, readPicture: ReadPicture): Promise<Paragraph[]> {
  if (quote.tokens.every((token) => token.type === "space" || token.type === "def")) return []
  const left = { style: BorderStyle.SINGLE, size: 12, color: "BFBFBF", space: 12 }
  const children = await inlineRuns(onLinesOfTheirOwn(quotedTexts(quote.tokens)), { italics: true }, readPicture)
  return [new Paragraph({ indent: { left: 480 }, border: { left }, spacing: { after: 120 }, children })]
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

async function listParagraphs(list: Tokens.List, readPicture: ReadPicture, depth: number): Promise<FileChild[]> {
  const level = Math.min(MAX_LEVEL, depth)
  const mark: IParagraphOptions = list.ordered
    ? { numbering: { reference: ORDERED_NUMBERING, level } }
    : { bullet: { level } }
  const children: FileChild[] = []
  for (const item of list.items) {
    const isText = ({ type }: Token) => type === "text" || type === "paragraph"
    const texts = item.tokens.filter(isText).map((token) => ("tokens" in token && token.tokens) || [token])
    const box = item.tokens.filter((token) => token.type === "checkbox")
    const others = item.tokens.filter((token) => !isText(token) && token.type !== "checkbox")
    const runs = await inlineRuns([...box, ...onLinesOfTheirOwn(texts)], {}, readPicture)
    children.push(new Paragraph({ ...mark, spacing: { after: 60 }, children: runs }))
    children.push(...(await blockChildren(others, readPicture, depth + 1)))
  }
  return children
}

async function tableOf(table: Tokens.Table, readPicture: ReadPicture): Promise<Table> {
  const { columnWidths, cellMargin, ...font } = layOutColumns(table)
  const cell = async ({ tokens }: Tokens.TableCell, style: object, options: IParagraphOptions = {}) =>
    new Paragraph({ ...options, children: await inlineRuns(tokens, { ...style, ...font }, readPicture) })
  const rows = [
    new TableRow({
      tableHeader: true,
      children: await Promise.all(
        table.header.map(
          async (header) =>
            new TableCell({ shading: { fill: "EFEFEF" }, children: [await cell(header, { bold: true })] }),
        ),
      ),
    }),
  ]
  for (const row of table.rows)
    rows.push(
      new TableRow({
        children: await Promise.all(
          row.map(async (body, column) => {
            const align = table.align[column]
            const alignment =
              align === "center" || align === "right" ? { alignment: AlignmentType[alignments[align]] } : {}
            return new TableCell({ children: [await cell(body, {}, alignment)] })
          }),
        ),
      }),
    )
  const line = { style: BorderStyle.SINGLE, size: 4, color: "BFBFBF" }
  return new Table({
    rows,
    borders: { top: line, bottom: line, left: line, right: line, insideHorizontal: line, insideVertical: line },
    width: { size: 100, type: WidthType.PERCENTAGE },
    columnWidths,
    margins: { top: 60, bottom: 60, left: cellMargin, right: cellMargin },
  })
}

const alignments = { center: "CENTER", right: "RIGHT" } as const
