/** A fenced block of a text. */
export interface Fence {
  /** All that stands behind its opening marks, and the first word of it. */
  readonly info: string
  readonly name: string
  readonly body: string
  /** From its first mark to behind its last one. A fence that is not closed runs to the end of the text. */
  readonly start: number
  readonly end: number
  readonly isClosed: boolean
}

/** Fences that the application acts on. Models also open them behind a sentence, and close them behind their last line. */
const ACTED_ON = /^(?:pmr-[a-z-]+|html|jsx|tsx)$/
const MARKS = /`{3,}|~{3,}/g
/** Indentation, and the marks of a quote or a list. */
const MARGIN = /^[ \t>]*(?:(?:[-+*]|\d+[.)]) +)?$/
/** Marks that are indented further than this against the opening ones are part of the code. */
const MAX_EXTRA_INDENT = 3

/** The fenced blocks of a Markdown text, in their order. A fence inside another one is only that one's text. */
export function findFences(text: string): readonly Fence[] {
  const fences: Fence[] = []
  let open: (Marks & Pick<Fence, "info" | "name">) | undefined
  for (const marks of marksIn(text)) {
    if (!open) {
      const info = marks.after.trim()
      const name = info.split(/\s/, 1)[0]!
      if (opens(marks, name)) open = { ...marks, info, name }
    } else if (marks.index > open.lineEnd && closes(marks, open, open.name)) {
      const body = text.slice(open.lineEnd + 1, marks.index)
      const { info, name, index: start } = open
      fences.push({ info, name, body, start, end: marks.index + marks.run.length, isClosed: true })
      open = undefined
    }
  }
  if (!open) return fences
  const body = text.slice(open.lineEnd + 1)
  const { info, name, index: start } = open
  return [...fences, { info, name, body, start, end: text.length, isClosed: false }]
}

/** The fence that a text ends in, when it is not closed. */
export function openFence(text: string): Fence | undefined {
  const last = findFences(text).at(-1)
  return last?.isClosed ? undefined : last
}

/** The text as it can stand before another one, which an open fence would take in. */
export function withClosedFence(text: string): string {
  const fence = openFence(text)
  if (!fence) return text
  const line = text.slice(text.lastIndexOf("\n", fence.start) + 1)
  const [, margin, marks] = /^([ \t>]*).*?(`{3,}|~{3,})/.exec(line)!
  return `${text.trimEnd()}\n${margin}${marks}`
}

/** The text without these of its fences. */
export function withoutFences(text: string, fences: readonly Fence[]): string {
  const kept = fences.map(({ start }, index) => text.slice(fences[index - 1]?.end ?? 0, start))
  return kept.join("") + text.slice(fences.at(-1)?.end ?? 0)
}

/** A run of backticks or tildes, with the rest of its line. */
interface Marks {
  readonly run: string
  readonly index: number
  readonly before: string
  readonly after: string
  readonly lineEnd: number
}

function* marksIn(text: string): Generator<Marks> {
  let lineStart = 0
  let lineEnd = -1
  for (const { 0: run, index } of text.matchAll(MARKS)) {
    if (index > lineEnd) {
      lineStart = text.lastIndexOf("\n", index) + 1
      lineEnd = text.indexOf("\n", index)
      if (lineEnd < 0) lineEnd = text.length
    }
    yield { run, index, before: text.slice(lineStart, index), after: text.slice(index + run.length, lineEnd), lineEnd }
  }
}

function opens({ run, before, after }: Marks, name: string): boolean {
  if (run.startsWith("~")) return MARGIN.test(before)
  return !after.includes("`") && (MARGIN.test(before) || (ACTED_ON.test(name) && after.trim() === name))
}

function closes({ run, before, after }: Marks, opening: Marks, name: string): boolean {
  if (!run.startsWith(opening.run) || after.trim()) return false
  return ACTED_ON.test(name) || (/^[ \t>]*$/.test(before) && before.length <= opening.before.length + MAX_EXTRA_INDENT)
}
