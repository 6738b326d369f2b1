import { stripInvalidXmlChars, xmlEncode } from "../xml.ts"
import type { Paragraph, Segment } from "./paragraphs.ts"
import { type Revision, revisionTag } from "./revisions.ts"
import { textToRunXml } from "./runText.ts"
import type { Splice } from "./splices.ts"
import type { TextRange } from "./wording.ts"

const SPANS_GAP =
  "the matched text spans a tab or line break inside the paragraph, which cannot be replaced as text. Narrow `find` so it stays within one line, or replace the whole paragraph with an insert/delete pair."
const ANCHORED_AFTER =
  "the change began mid-run in a run that also holds non-text content, so the tracked revision is anchored just after that run"

export interface PlannedReplacement {
  readonly splices: readonly Splice[]
  readonly note?: string
}

/** The new text stands where the match began and looks like the text there. */
export function planReplace(
  xml: string,
  paragraph: Paragraph,
  range: TextRange,
  replacement: string,
  revision: Revision,
): PlannedReplacement {
  const covered = paragraph.segments.filter((segment) => segment.to > range.start && segment.from < range.end)
  if (covered.some((segment) => segment.kind === "gap")) throw new Error(SPANS_GAP)
  const first = covered[0]!
  const last = covered.at(-1)!
  const kept = (segment: Segment, between: string) => {
    const before = segment === first ? segment.text.slice(0, range.start - segment.from) : ""
    const after = segment === last ? segment.text.slice(range.end - segment.from) : ""
    return before + (segment === first ? between : "") + after
  }
  if (!revision.tracked)
    return { splices: covered.map((segment) => retextSegment(segment, kept(segment, replacement))) }

  const run = paragraph.runs[first.runIdx]
  const formatting = run?.rPr ?? ""
  const deletion = revisionTag("w:del", revision)
  const insertion = revisionTag("w:ins", revision)
  const removed = textToRunXml(paragraph.text.slice(range.start, range.end), "w:delText")
  let block = `${deletion}><w:r>${formatting}${removed}</w:r></w:del>`
  if (replacement) block += `${insertion}><w:r>${formatting}${textToRunXml(replacement)}</w:r></w:ins>`

  const rewritten = covered.map((segment) => retextSegment(segment, kept(segment, "")))
  const runStart = paragraph.segments.find((segment) => segment.runIdx === first.runIdx)?.from
  if (!run || range.start === runStart) {
    const at = run?.start ?? first.elStart
    return { splices: [{ start: at, end: at, text: block }, ...rewritten] }
  }
  if (!run.simple)
    return { splices: [{ start: run.end, end: run.end, text: block }, ...rewritten], note: ANCHORED_AFTER }

  const opening = xml.slice(run.start, run.innerStart)
  const part = (text: string) => (text ? `${opening}${formatting}${textToRunXml(text)}</w:r>` : "")
  const before = first.text.slice(0, range.start - first.from)
  const after = first.text.slice(range.end - first.from)
  const cut = { start: run.start, end: run.end, text: part(before) + block + part(after) }
  return { splices: [cut, ...rewritten.slice(1)] }
}

/** Gives a text element another text. */
function retextSegment(segment: Segment, newText: string): Splice {
  const { elStart: start, elEnd: end, attrs } = segment
  const text = stripInvalidXmlChars(newText)
  if (/[\n\t]/.test(text)) return { start, end, text: textToRunXml(text) }
  const others = attrs.replace(/\s+xml:space\s*=\s*(?:"[^"]*"|'[^']*')/, "").trimEnd()
  return { start, end, text: `<w:t${others} xml:space="preserve">${xmlEncode(text)}</w:t>` }
}
