import { type DiagramPoint, diagramPoints } from "../diagramText.ts"
import { relationsIn, relationsPartOf } from "../relations.ts"
import { xmlEncode } from "../xml.ts"
import { childrenOf, withoutElements } from "./elements.ts"
import type { PackageTexts } from "./package.ts"
import { applySplices, type Splice } from "./splices.ts"
import { findCloseIdx, scanTags } from "./tags.ts"

// The converter to HTML passes over some elements with all that they hold: texts that a program fills in, names with a
// reading above them, stretches with a direction of their own, ellipses, diagrams, and drawings as newer programs write them.

const AROUND_TEXT = new Set(["w:fldSimple", "w:ruby", "w:rubyBase", "w:bdo", "w:dir", "v:oval"])
const BESIDE_TEXT = new Set(["w:fldData", "w:rubyPr", "w:rt"])

/** Leaves the texts of such elements without them. */
export function openWrappers(texts: PackageTexts): void {
  openDiagrams(texts)
  openDrawings(texts)
  for (const part of [texts.main, ...texts.related("footnotes", "endnotes")]) {
    const xml = texts.read(part)
    if (!/<(?:w:(?:fldSimple|ruby|bdo|dir|cr)|v:oval)[\s/>]/.test(xml)) continue
    const text = withoutElements(xml.replace(/<w:cr\s*\/>/g, "<w:br/>"), BESIDE_TEXT)
    const tags = scanTags(text).filter(({ name }) => AROUND_TEXT.has(name))
    texts.write(
      part,
      applySplices(
        text,
        tags.map(({ start, end }) => ({ start, end, text: "" })),
      ),
    )
  }
}

const DRAWING = /<w:drawing>.*?<\/w:drawing>/gs
const DIAGRAM = /<\w+:relIds\s[^>]*?\sr:dm="([^"]*)"/

/** Organisation charts and the like become paragraphs, with a dash for each shape that is above. */
function openDiagrams(texts: PackageTexts): void {
  const xml = texts.read(texts.main)
  if (!DIAGRAM.test(xml)) return
  const relations = relationsIn(texts.read(relationsPartOf(texts.main)), texts.main)
  const paragraphOf = ({ text, depth }: DiagramPoint) =>
    `<w:p><w:r><w:t xml:space="preserve">${"– ".repeat(depth)}${xmlEncode(text)}</w:t></w:r></w:p>`
  const opened = xml.replace(DRAWING, (drawing) => {
    const id = DIAGRAM.exec(drawing)?.[1]
    const part = relations.find((relation) => relation.id === id)?.target
    if (!part) return drawing
    const paragraphs = diagramPoints(texts.read(part)).map(paragraphOf)
    return `<w:pict><w:txbxContent>${paragraphs.join("")}</w:txbxContent></w:pict>`
  })
  texts.write(texts.main, opened)
}

/** Drawings with words that have no form for older programs, or a mere picture as one, become their text boxes. */
function openDrawings(texts: PackageTexts): void {
  const xml = texts.read(texts.main)
  if (!xml.includes("<wps:txbx")) return
  const tags = scanTags(xml)
  const splices: Splice[] = []
  for (let at = 0; at < tags.length; at++) {
    const { name, closing } = tags[at]!
    const close =
      !closing && (name === "mc:AlternateContent" || name === "w:drawing") ? findCloseIdx(tags, at, name) : -1
    if (close < 0) continue
    const [start, end] = [tags[at]!.start, tags[close]!.end]
    const older = childrenOf(tags, at, close).find((child) => tags[child]!.name === "mc:Fallback") ?? close
    const boxes: string[] = []
    for (; at < older; at++) {
      const boxEnd = tags[at]!.name === "w:txbxContent" ? findCloseIdx(tags, at, "w:txbxContent") : -1
      if (boxEnd < 0) continue
      boxes.push(xml.slice(tags[at]!.start, tags[boxEnd]!.end))
      at = boxEnd
    }
    const form = older < close ? xml.slice(tags[older]!.end, tags[close - 1]!.start) : ""
    if (boxes.length > 0 && !form.includes("<w:txbxContent"))
      splices.push({ start, end, text: `${form}<w:pict>${boxes.join("")}</w:pict>` })
    at = close
  }
  texts.write(texts.main, applySplices(xml, splices))
}
