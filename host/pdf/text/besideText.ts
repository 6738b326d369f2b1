import { CAP_HEIGHT, DESCENT, type PdfTextRun } from "./textRun.ts"

// Answers in forms and comments are no part of a page's text, though people see them on it.

/** What the reader of texts tells of it, as far as it is needed here. */
interface Annotation {
  readonly subtype: string
  readonly rect: readonly [x0: number, y0: number, x1: number, y1: number]
  readonly hidden?: boolean
  readonly contentsObj?: { readonly str: string }
  readonly titleObj?: { readonly str: string }
  /** The words that a mark lies on. */
  readonly overlaidText?: string
  readonly fieldValue?: string | readonly string[] | null
  /** The lines of a visible signature. */
  readonly textContent?: readonly string[]
  readonly fieldType?: string
  readonly password?: boolean
  readonly checkBox?: boolean
  readonly radioButton?: boolean
  readonly exportValue?: string
  readonly buttonValue?: string
  readonly options?: readonly { readonly exportValue: string; readonly displayValue: string }[]
}

const MARKS: Readonly<Record<string, string>> = {
  Highlight: "Highlight",
  Squiggly: "Underline",
  StrikeOut: "Strikethrough",
  Underline: "Underline",
}

/** The comments on a page and the marks on its words, a line each. */
export const commentsIn = (annotations: readonly Annotation[]): string[] =>
  annotations.flatMap(({ subtype, contentsObj, titleObj, overlaidText }) => {
    const text = squeezed(contentsObj?.str ?? "")
    const words = squeezed(overlaidText ?? "")
    if (!(text || words) || ["FreeText", "Link", "Popup", "Widget"].includes(subtype)) return []
    const about = `${words && ` on "${words}"`}${text && `: ${text}`}`
    return [`${MARKS[subtype] ?? "Comment"} by ${titleObj?.str || "somebody"}${about}`]
  })

/** The runs with all answers in their places: behind what stands before them on their line. */
export function withAnswers(runs: readonly PdfTextRun[], annotations: readonly Annotation[]): PdfTextRun[] {
  const answers = annotations
    .map((annotation) => ({ str: answerIn(annotation), rect: annotation.rect }))
    .filter(({ str }) => str)
    .sort((one, other) => other.rect[3] - one.rect[3] || one.rect[0] - other.rect[0])
  return answers.reduce((all, { str, rect }) => withAnswer(all, str, rect), [...runs])
}

function answerIn({ subtype, contentsObj, hidden, fieldValue, ...field }: Annotation): string {
  if (hidden) return ""
  // People fill in forms without fields so.
  if (subtype === "FreeText") return squeezed(contentsObj?.str ?? "")
  if (subtype !== "Widget" || field.password) return ""
  if (field.fieldType === "Sig") return squeezed(field.textContent?.join(" ") ?? "")
  if (field.checkBox) return fieldValue === field.exportValue ? "[x]" : "[ ]"
  if (field.radioButton) return fieldValue === field.buttonValue ? "[x]" : "[ ]"
  const values = typeof fieldValue === "string" ? [fieldValue] : Array.isArray(fieldValue) ? fieldValue : []
  const shown = values.map((one) => field.options?.find(({ exportValue }) => exportValue === one)?.displayValue ?? one)
  return squeezed(shown.join(", "))
}

function withAnswer(runs: PdfTextRun[], str: string, [x0, y0, x1, y1]: Annotation["rect"]): PdfTextRun[] {
  const places = [...runs.keys()].filter((index) => runs[index]!.str.trim() && runs[index]!.angle === 0)
  const shared = ({ y, size }: PdfTextRun) => Math.min(y1, y + CAP_HEIGHT * size) - Math.max(y0, y - DESCENT * size)
  const isBeside = (run: PdfTextRun) => shared(run) > 0.5 * Math.min(y1 - y0, run.size)
  const line = places
    .map((index) => runs[index]!)
    .filter(isBeside)
    .toSorted((one, other) => shared(other) - shared(one))[0]
  const onLine = places.filter((index) => line && Math.abs(runs[index]!.y - line.y) < 0.3 * line.size)
  const nearest = (found: readonly number[], distance: (run: PdfTextRun) => number) =>
    found.toSorted((one, other) => distance(runs[one]!) - distance(runs[other]!))[0]
  const before = nearest(
    onLine.filter((index) => runs[index]!.x < x0),
    ({ x }) => -x,
  )
  const behind = nearest(onLine, ({ x }) => x)
  const above = nearest(
    places.filter((index) => runs[index]!.y >= y1 - 1),
    ({ x, y }) => y + Math.abs(x - x0) / 100,
  )
  const size = runs[before ?? behind ?? above ?? 0]?.size ?? 10
  const answer = { str, x: x0, y: y0 + 2, w: Math.min(x1 - x0, str.length * 0.5 * size), size, angle: 0 }
  if (before !== undefined) {
    const run = runs[before]!
    return runs.toSpliced(before, 1, { ...run, endsLine: false }, { ...answer, y: run.y, endsLine: run.endsLine })
  }
  if (behind !== undefined) return runs.toSpliced(behind, 0, { ...answer, y: runs[behind]!.y, endsLine: false })
  if (above === undefined) return [{ ...answer, endsLine: true }, ...runs]
  // On a line of its own, below the one above it.
  const isEnd = (run: PdfTextRun, index: number) => index >= above && (run.endsLine || index === runs.length - 1)
  const end = runs.findIndex(isEnd)
  return runs.toSpliced(end, 1, { ...runs[end]!, endsLine: true }, { ...answer, endsLine: true })
}

const squeezed = (text: string): string => text.replace(/\s+/g, " ").trim()
