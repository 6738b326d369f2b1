import {
  AlignmentType,
  BorderStyle,
  Document,
  ExternalHyperlink,
  HeadingLevel,
  type IParagraphOptions,
  LevelFormat,
  Packer,
  Paragraph,
  type ParagraphChild,
  Table,
  TableCell,
  TableRow,
  WidthType,
} from "docx"
import { textRuns } from "../../../common/documents/textRuns.ts"
import { isMostlyRightToLeft, isRightToLeft } from "../../../common/textDirection.ts"
import { type InlineRun, parseInlineMarkdown, plainInlineText } from "./inlineMarkdown.ts"

const CODE_FONT = "Consolas"
const NUMBERING = "pmr-numbered"
const QUOTE = "IntenseQuote"
const MAX_LEVEL = 4

const HEADING_STYLES = [
  HeadingLevel.HEADING_1,
  HeadingLevel.HEADING_2,
  HeadingLevel.HEADING_3,
  HeadingLevel.HEADING_4,
  HeadingLevel.HEADING_5,
  HeadingLevel.HEADING_6,
]

const numbering = {
  reference: NUMBERING,
  levels: Array.from({ length: MAX_LEVEL + 1 }, (_, level) => ({
    level,
    format: LevelFormat.DECIMAL,
    text: `%${level + 1}.`,
    alignment: AlignmentType.LEFT,
    style: { paragraph: { indent: { left: 720 * (level + 1), hanging: 360 } } },
  })),
}

/** Word knows this style by its name, but not how it looks. */
const styles = {
  paragraphStyles: [
    {
      id: QUOTE,
      name: "Intense Quote",
      basedOn: "Normal",
      paragraph: { indent: { start: 720, end: 720 } },
      run: { italics: true },
    },
  ],
}

/** A Word document of a Markdown text, read line by line. */
export function markdownToDocxBlob(markdown: string, title?: string): Promise<Blob> {
  const lines = markdown.replace(/\r\n?/g, "\n").split("\n")
  const isMostText = isMostlyRightToLeft((title ?? "") + markdown)
  const children: (Paragraph | Table)[] = title
    ? [paragraphOf([{ text: title }], { heading: HeadingLevel.TITLE }, isMostText || isRightToLeft(title))]
    : []
  for (let at = 0; at < lines.length; ) {
    const { made, used } = readBlock(lines, at, isMostText)
    children.push(...made)
    at += used
  }
  const sections = [{ children: children.length > 0 ? children : [new Paragraph({})] }]
  const document = new Document({ ...(title && { title }), numbering: { config: [numbering] }, styles, sections })
  return Packer.toBlob(document)
}

interface Block {
  readonly made: readonly (Paragraph | Table)[]
  /** How many lines it takes. */
  readonly used: number
}

const FENCE = /^\s*```/
const TABLE_ROW = /^\s*\|/
const TABLE_RULE = /^\s*\|?[\s:-]+\|[\s|:-]*$/

function readBlock(lines: readonly string[], at: number, isMostText: boolean): Block {
  const line = lines[at] ?? ""
  if (FENCE.test(line)) {
    const rest = lines.slice(at + 1)
    const end = rest.findIndex((one) => FENCE.test(one))
    const code = end < 0 ? rest : rest.slice(0, end)
    return { made: code.map(codeLine), used: code.length + (end < 0 ? 1 : 2) }
  }
  if (TABLE_ROW.test(line) && TABLE_RULE.test(lines[at + 1] ?? "")) {
    const rest = lines.slice(at + 2)
    const end = rest.findIndex((one) => !TABLE_ROW.test(one))
    const rows = end < 0 ? rest : rest.slice(0, end)
    return { made: [table([line, ...rows], isMostText)], used: rows.length + 2 }
  }
  return { made: line.trim() ? [paragraph(line, isMostText)] : [], used: 1 }
}

function paragraph(line: string, isMostText: boolean): Paragraph {
  const written = (text = "", options: IParagraphOptions = {}, rightToLeft = isRightToLeft(text, isMostText)) =>
    paragraphOf(parseInlineMarkdown(text), options, rightToLeft)
  // A heading or a point may be a foreign name alone, and still stands on the side of the text around it.
  const beside = (text = "", options: IParagraphOptions) => written(text, options, isMostText || isRightToLeft(text))

  const [, marks, heading] = /^(#{1,6})\s+(.*)$/.exec(line) ?? []
  if (marks) return beside(heading, { heading: HEADING_STYLES[marks.length - 1]! })
  if (/^\s*([-*_])(?:\s*\1){2}[-*_\s]*$/.test(line)) {
    return new Paragraph({ border: { bottom: { style: BorderStyle.SINGLE, size: 6, color: "CCCCCC" } } })
  }
  const [, quote] = /^\s*>\s?(.*)$/.exec(line) ?? []
  if (quote !== undefined) return written(quote, { style: QUOTE })
  const [, indent = "", mark, item] = /^(\s*)([-*+]|\d+[.)])\s+(.*)$/.exec(line) ?? []
  if (!mark) return written(line)
  const level = Math.min(MAX_LEVEL, Math.floor(indent.length / 2))
  return beside(item, /\d/.test(mark) ? { numbering: { reference: NUMBERING, level } } : { bullet: { level } })
}

function paragraphOf(runs: readonly InlineRun[], options: IParagraphOptions, rightToLeft: boolean): Paragraph {
  const children = runs.flatMap((run) => wordRuns(run, rightToLeft))
  return new Paragraph({ ...options, ...(rightToLeft && { bidirectional: true }), children })
}

function wordRuns({ text, code, link, ...style }: InlineRun, rightToLeft: boolean): ParagraphChild[] {
  if (link) return [new ExternalHyperlink({ link, children: textRuns(text, { style: "Hyperlink", rightToLeft }) })]
  return textRuns(text, code ? { ...style, font: CODE_FONT } : { ...style, rightToLeft })
}

function codeLine(text: string): Paragraph {
  return new Paragraph({
    spacing: { before: 0, after: 0 },
    shading: { fill: "F3F4F6" },
    children: textRuns(text || " ", { font: CODE_FONT, size: 18 }),
  })
}

function table(lines: readonly string[], isMostText: boolean): Table {
  const texts = lines.map((line) => line.trim().replace(/^\|/, "").replace(/\|$/, "").split("|"))
  const isTurned = isRightToLeft(texts.flat().join(" "), isMostText)
  const rows = texts.map((cells, index) => {
    const children = cells.map((cell) => {
      const text = plainInlineText(cell.trim())
      const rightToLeft = isTurned || isRightToLeft(text)
      const runs = textRuns(text, { bold: index === 0, rightToLeft })
      return new TableCell({
        children: [new Paragraph({ ...(rightToLeft && { bidirectional: true }), children: runs })],
      })
    })
    return new TableRow({ children })
  })
  const width = { size: 100, type: WidthType.PERCENTAGE }
  return new Table({ width, rows, ...(isTurned && { visuallyRightToLeft: true }) })
}
