import { numbersOf } from "../office/word/numbers.ts"
import { openPackage, PackageTexts } from "../office/word/package.ts"
import { type Paragraph, parsePart } from "../office/word/paragraphs.ts"
import { applySplices, type Splice } from "../office/word/splices.ts"
import { xmlEncode } from "../office/xml.ts"

// The converter knows neither the numbers that Word shows, nor on which side a text stands, nor lines to write on. So they go through it as the
// first words of each paragraph, between characters that nobody writes, and become attributes of its element.

const MARK = "\ue0f1"
const MARKED = new RegExp(`<(\\w+)([^<>]*)>((?:<a [^>]*></a>)*)${MARK}([^${MARK}]*)${MARK}([^${MARK}]*)${MARK}`, "g")

/** The document with such words. */
export function withMarks(document: Buffer): Buffer {
  const pack = openPackage(document)
  const texts = new PackageTexts(pack)
  const { paragraphs } = parsePart(pack.xml)
  const numbers = numbersOf(texts, pack.xml, paragraphs)
  const splices = paragraphs.flatMap((paragraph, index) => {
    const side = sideOf(pack.xml, paragraph)
    const number = numbers[index] ?? ""
    const isEmpty = !paragraph.text.trim() && !paragraph.holds.has("picture")
    const isLine = isEmpty && paragraph.holds.has("line")
    const lines = linesToWriteOn(pack.xml, paragraph)
    if (!isLine && ((!number && !side) || isEmpty)) return lines
    const text = `<w:r><w:t>${MARK}${xmlEncode(number)}${MARK}${isLine ? "line" : side}${MARK}</w:t></w:r>`
    const marks = [paragraph, ...paragraph.copies].map(({ pPr, innerStart }) => {
      const at = pPr?.end ?? innerStart
      return { start: at, end: at, text }
    })
    return [...marks, ...lines]
  })
  texts.write(pack.main, applySplices(pack.xml, splices))
  return texts.pack()
}

/** Tabs that a worksheet fills with a line. */
const linesToWriteOn = (xml: string, { pPr, segments }: Paragraph): Splice[] =>
  pPr && xml.slice(pPr.start, pPr.end).includes('w:leader="underscore"')
    ? segments
        .filter(({ text }) => text === "\t")
        .map(({ elStart, elEnd }) => ({ start: elStart, end: elEnd, text: `<w:t>${"_".repeat(30)}</w:t>` }))
    : []

function sideOf(xml: string, { pPr }: Paragraph): string {
  const properties = pPr ? xml.slice(pPr.start, pPr.end).replace(/<w:pPrChange.*/s, "") : ""
  if (properties.includes("<w:bidi")) return ""
  const [, side = ""] = /<w:jc\s+w:val="(center|right|end)"/.exec(properties) ?? []
  return side === "end" ? "right" : side
}

/** The page with attributes in the place of the words. */
export const withAttributes = (html: string): string =>
  html
    .replace(MARKED, (_, name, attributes, anchors, number, side) => {
      const shown = number ? ` data-number="${number.replaceAll('"', "&quot;")}"` : ""
      const style = side === "line" ? "border-bottom:1px solid;min-height:1.5em" : side && `text-align:${side}`
      return `<${name}${attributes}${shown}${style && ` style="${style}"`}>${anchors}`
    })
    // A point of which only the points below it are there.
    .replace(/<li>(?=<[ou]l>)/g, '<li style="list-style:none">')
    .replace(new RegExp(`${MARK}[^${MARK}]*${MARK}[^${MARK}]*${MARK}`, "g"), "")
