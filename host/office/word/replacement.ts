import { stripInvalidXmlChars, xmlAttr, xmlEncode } from "../xml.ts"
import { planTurn, runsXml, suitsRun } from "./direction.ts"
import type { Paragraph, Run, Segment } from "./paragraphs.ts"
import { type Revision, revisionTag } from "./revisions.ts"
import { textToRunXml } from "./runText.ts"
import type { Splice } from "./splices.ts"
import { scanTags, type Tag } from "./tags.ts"
import type { TextRange } from "./wording.ts"

const SPANS_GAP =
  "the matched text spans a tab or line break inside the paragraph, which cannot be replaced as text. Narrow `find` so it stays within one line, or replace the whole paragraph with an insert/delete pair."

/** The new text stands where the match began and looks like the text there. */
export function planReplace(
  xml: string,
  paragraph: Paragraph,
  range: TextRange,
  replacement: string,
  revision: Revision,
): Splice[] {
  const covered = paragraph.segments.filter((segment) => segment.to > range.start && segment.from < range.end)
  if (covered.some((segment) => segment.kind === "gap")) throw new Error(SPANS_GAP)
  const first = covered[0]!
  const last = covered.at(-1)!
  const before = (segment: Segment) => (segment === first ? segment.text.slice(0, range.start - segment.from) : "")
  const after = (segment: Segment) => (segment === last ? segment.text.slice(range.end - segment.from) : "")
  const newText = paragraph.text.slice(0, range.start) + replacement + paragraph.text.slice(range.end)
  const { rightToLeft, splices } = planTurn(xml, paragraph, newText, revision)
  const silently = (one: Segment): Splice[] => {
    const run = paragraph.runs[one.runIdx]
    if (one !== first || !run || suitsRun(replacement, run.rPr, rightToLeft))
      return [retextSegment(one, before(one) + (one === first ? replacement : "") + after(one))]
    return placeBlock(xml, run, one, before(one), runsXml(replacement, run.rPr, rightToLeft), after(one))
  }
  if (!revision.tracked) return [...splices, ...covered.flatMap(silently)]

  // Each stretch is deleted where it stands and as it looks, so that all is as it was when the change is rejected.
  const changes = stretchesOf(xml, paragraph, covered).flatMap((stretch) => {
    const head = stretch[0]!
    const run = paragraph.runs[head.runIdx]
    const earlier = run && insertionAround(xml, paragraph, run)
    // As in Word: what the same author has proposed before is simply written otherwise.
    if (earlier?.includes(` w:author="${xmlAttr(revision.author)}"`)) return stretch.flatMap(silently)
    const formatting = run?.rPr ?? ""
    const removed = paragraph.text.slice(Math.max(range.start, head.from), Math.min(range.end, stretch.at(-1)!.to))
    let block = `${revisionTag("w:del", revision)}><w:r>${formatting}${textToRunXml(removed, "w:delText")}</w:r></w:del>`
    if (head === first) {
      const insertion = revisionTag("w:ins", revision)
      const added = `${insertion}>${runsXml(replacement, formatting, rightToLeft)}</w:ins>`
      // Insertions don't stand within each other, so an earlier one goes on behind the new one.
      const goesOn = () => earlier?.replace(/\sw:id="\d+"/, ` w:id="${++revision.lastId}"`)
      if (replacement) block += earlier ? `</w:ins>${added}${goesOn()}` : added
    }
    const rest = stretch.slice(1).map((segment) => retextSegment(segment, after(segment)))
    return [...placeBlock(xml, run, head, before(head), block, after(head)), ...rest]
  })
  return [...splices, ...changes]
}

/** The start tag of the tracked insertion that the run stands in. */
function insertionAround(xml: string, { innerStart }: Paragraph, run: Run): string | undefined {
  const before = xml.slice(innerStart, run.start)
  if (!before.includes("<w:ins ")) return undefined
  const open: Tag[] = []
  for (const tag of scanTags(before))
    if (tag.closing) open.pop()
    else if (!tag.selfClosing) open.push(tag)
  const parent = open.at(-1)
  return parent?.name === "w:ins" ? before.slice(parent.start, parent.end) : undefined
}

const RUN_BOUNDARY = /<\/?w:(?:r|proofErr)(?:\s[^>]*)?\/?>/g

/** Texts that look alike and have nothing between them: no note's mark, no picture, not the end of a link. */
function stretchesOf(xml: string, { runs }: Paragraph, segments: readonly Segment[]): Segment[][] {
  const stretches: Segment[][] = []
  for (const segment of segments.filter(({ text }) => text)) {
    const previous = stretches.at(-1)?.at(-1)
    const formatting = runs[segment.runIdx]?.rPr ?? ""
    const goesOn =
      previous &&
      formatting === (runs[previous.runIdx]?.rPr ?? "") &&
      !xml.slice(previous.elEnd, segment.elStart).replace(formatting, "").replace(RUN_BOUNDARY, "").trim()
    if (goesOn) stretches.at(-1)!.push(segment)
    else stretches.push([segment])
  }
  return stretches
}

/** A change can't stand within a run, so the run is cut there. All else that it holds stays on its own side. */
function placeBlock(
  xml: string,
  run: Run | undefined,
  segment: Segment,
  before: string,
  block: string,
  after: string,
): Splice[] {
  const { elStart, elEnd } = segment
  const element = (text: string) => (text ? textToRunXml(text) : "")
  if (!run) return [{ start: elStart, end: elEnd, text: element(before) + block + element(after) }]
  if (!before && xml.slice(run.innerStart, elStart).trim() === run.rPr)
    return [{ start: run.start, end: run.start, text: block }, retextSegment(segment, after)]
  const closed = `${element(before)}</w:r>${block}`
  if (!after && xml.slice(elEnd, run.end).trim() === "</w:r>") return [{ start: elStart, end: run.end, text: closed }]
  return [
    { start: elStart, end: elEnd, text: closed + xml.slice(run.start, run.innerStart) + run.rPr + element(after) },
  ]
}

/** Gives a text element another text. */
function retextSegment(segment: Segment, newText: string): Splice {
  const { elStart: start, elEnd: end, attrs } = segment
  const text = stripInvalidXmlChars(newText)
  if (/[\n\t]/.test(text)) return { start, end, text: textToRunXml(text) }
  const others = attrs.replace(/\s+xml:space\s*=\s*(?:"[^"]*"|'[^']*')/, "").trimEnd()
  return { start, end, text: `<w:t${others} xml:space="preserve">${xmlEncode(text)}</w:t>` }
}
