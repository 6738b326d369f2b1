import { runsXml, turnBeside } from "./direction.ts"
import { withoutElements } from "./elements.ts"
import type { Paragraph } from "./paragraphs.ts"
import { markParagraphMark, type Revision, revisionTag } from "./revisions.ts"
import type { Splice } from "./splices.ts"

/**
 * What belongs to the paragraph beside it alone: the end of a section, which would add a page, and changes that others
 * made to it.
 */
const personal = new Set(["w:sectPr", "w:pPrChange", "w:ins", "w:del", "w:moveFrom", "w:moveTo"])

/** A paragraph before or after another one, which looks like it, continues its list and holds `text`. */
export function planInsertion(
  xml: string,
  model: Paragraph,
  op: "insert_after" | "insert_before",
  text: string,
  revision: Revision,
  isLast: boolean,
): Splice[] {
  const at = op === "insert_after" ? model.end : model.start
  // A rejected paragraph joins the next one. The last one has none, so there the mark before it is the new one.
  const mark = model.pPr ? xml.slice(model.pPr.start, model.pPr.end) : ""
  if (!revision.tracked || !isLast || op === "insert_before" || model.selfClosed || /<w:(?:ins|del)\s/.test(mark))
    return [{ start: at, end: at, text: buildParagraph(xml, model, text, revision, revision.tracked) }]
  const paragraph = buildParagraph(xml, model, text, revision, false)
  const { start, end } = model.pPr ?? { start: model.innerStart, end: model.innerStart }
  return [
    { start, end, text: markParagraphMark(mark, `${revisionTag("w:ins", revision)}/>`) },
    { start: at, end: at, text: paragraph },
  ]
}

function buildParagraph(xml: string, model: Paragraph, text: string, revision: Revision, hasNewMark: boolean): string {
  const { pPr } = model
  const properties = pPr ? (pPr.empty ? "<w:pPr/>" : withoutElements(xml.slice(pPr.start, pPr.end), personal)) : ""
  const turn = turnBeside(model, properties, text)
  const runs = runsXml(text, model.runs[0]?.rPr ?? "", turn.rightToLeft)
  const body = revision.tracked ? `${revisionTag("w:ins", revision)}>${runs}</w:ins>` : runs
  const marked = hasNewMark
    ? markParagraphMark(turn.properties, `${revisionTag("w:ins", revision)}/>`)
    : turn.properties
  return `<w:p>${marked}${body}</w:p>`
}
