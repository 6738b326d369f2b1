import type { IBuffer, IMarker, Terminal } from "@xterm/xterm"
import { typedLine } from "./typedLine.ts"

/** A command line that the user entered. Its marker moves with the output, and goes when the line leaves the history. */
export interface PromptMarker {
  readonly id: number
  readonly text: string
  readonly marker: IMarker
  /** Pasted lines share markers, since each one costs time with every new line of the terminal. */
  readonly rowsBelow: number
}

/** Lines that were entered at once, and whose echoes may still be on their way. */
interface Entered {
  readonly lines: readonly { readonly id: number; readonly text: string }[]
  /** The first one of unknown fate. It is looked for in the line so many rows below the marker. */
  next: number
  marker: IMarker
  rowsBelow: number
  /** How many of them the terminal has shown, and how many other lines were entered ahead of them at the same place. */
  echoes: number
  readonly ahead: number
  /** Something stood there already, such as a line from the shell's history. */
  readonly isFilled: boolean
}

/** What is typed after such a line must not appear in a list, even where the program shows it. */
const SECRET_PROMPT = /\b(?:password|pass ?phrase|passcode|pin|token|secret|otp|api key|verification code)\b.*[:?]\s*$/i
const QUESTION = /[:?：]$/

const ROWS_PER_MARKER = 50
/** What was entered ahead may fill lines without being shown in them. */
const MAX_LINES_TO_PASS = 10
/** Some programs never show what they are told. */
const MAX_WAITING = 50

/** Lists the command lines that go through `read`, oldest first. What the terminal has not shown is never listed. */
export function createPromptHistory(terminal: Terminal, onChange: (prompts: readonly PromptMarker[]) => void) {
  const { buffer } = terminal
  const { normal } = buffer
  let prompts: readonly PromptMarker[] = []
  let waiting: readonly Entered[] = []
  let line = ""
  let lastId = 0
  let hasGone = false
  const cursorRow = () => normal.baseY + normal.cursorY
  const change = (next: readonly PromptMarker[]) => {
    prompts = next
    onChange(prompts)
  }
  const dropGone = () => {
    hasGone = false
    change(prompts.filter(({ marker }) => !marker.isDisposed))
  }
  const noteGone = () => {
    // Fast output takes many at once.
    if (!hasGone) queueMicrotask(dropGone)
    hasGone = true
  }

  const markRow = (row: number) => {
    const marker = terminal.registerMarker(row - cursorRow())
    marker?.onDispose(noteGone)
    return marker
  }

  /** Null when the terminal does not show the line, undefined as long as it still may. */
  const findEcho = (typed: string, from: number, linesToPass: number): ShownLine | null | undefined => {
    let shown = lineAt(normal, from)
    for (let passed = 0; !isEchoed(typed, shown.text); passed++) {
      if (cursorRow() < shown.end) return undefined
      if (passed === linesToPass) return null
      shown = lineAt(normal, shown.end)
    }
    return shown
  }

  /** Goes on from where it had to stop. Answers whether the fate of all lines is decided. */
  const settle = (entered: Entered, found: PromptMarker[]): boolean => {
    while (entered.next < entered.lines.length && !entered.marker.isDisposed) {
      const { id, text: typed } = entered.lines[entered.next]!
      const from = entered.marker.line + entered.rowsBelow
      const ahead = entered.ahead + entered.next
      let shown = findEcho(typed, from, Math.min(ahead - entered.echoes, MAX_LINES_TO_PASS))
      if (shown === undefined) return false
      let text = typed
      if (!shown && ahead === 0 && entered.isFilled) {
        // A line from the shell's history or completion was never typed like that, but it stands there.
        shown = lineAt(normal, from)
        text = QUESTION.test(shown.text) ? "" : shown.text
      }
      if (shown && text) {
        const row = ahead === 0 ? from : shown.start
        if (row - entered.marker.line >= ROWS_PER_MARKER) {
          // An editor that has the whole screen by now has another buffer for its markers.
          if (buffer.active.type === "alternate") return false
          entered.marker = markRow(row) ?? entered.marker
        }
        const { marker } = entered
        found.push({ id, text, marker, rowsBelow: row - marker.line })
        entered.rowsBelow = shown.end - marker.line
        entered.echoes++
      }
      entered.next++
    }
    return true
  }
  const settleAll = () => {
    const found: PromptMarker[] = []
    waiting = waiting.filter((entered) => !settle(entered, found))
    if (found.length > 0) change([...prompts, ...found].sort((a, b) => a.id - b.id))
  }
  terminal.onWriteParsed(settleAll)

  const enter = (typed: readonly string[]) => {
    const { text } = lineAt(normal, cursorRow())
    if (SECRET_PROMPT.test(text) || SECRET_PROMPT.test(withoutEcho(text, typed[0]!))) return
    const marker = markRow(cursorRow())
    if (!marker) return
    const before = waiting.filter((other) => other.marker.line === marker.line)
    const entered: Entered = {
      lines: typed.map((one) => ({ id: ++lastId, text: one })),
      next: 0,
      marker,
      rowsBelow: 0,
      echoes: 0,
      ahead: before.reduce((sum, { lines, next }) => sum + lines.length - next, 0),
      isFilled: text !== "",
    }
    waiting = [...waiting, entered].slice(-MAX_WAITING)
  }
  return {
    read(piece: string) {
      const typed: string[] = []
      // What a program on the whole screen is told is no part of a command line.
      line = buffer.active.type === "alternate" ? "" : typedLine(line, piece, (whole) => typed.push(oneLine(whole)))
      if (typed.length > 0) enter(typed)
      settleAll()
    },
  }
}

/** What stood on the line before the user typed, however much of that it shows by now. */
function withoutEcho(shown: string, typed: string): string {
  let length = typed.length
  while (length > 0 && !shown.endsWith(typed.slice(0, length))) length--
  return shown.slice(0, shown.length - length)
}

function isEchoed(typed: string, shown: string): boolean {
  if (!typed || !shown) return false
  // A password may be a word of the question that asks for it.
  if (QUESTION.test(shown) && !shown.endsWith(typed) && !typed.endsWith(shown)) return false
  // Agents break a long prompt into rows themselves, and the cursor stands in the last.
  return shown.includes(typed) || (shown.length > 1 && typed.endsWith(shown))
}

const oneLine = (text: string): string => text.replace(/\s+/g, " ").trim()

interface ShownLine {
  readonly text: string
  readonly start: number
  /** The row after it. */
  readonly end: number
}

/** The whole line that a row belongs to. */
function lineAt(buffer: IBuffer, row: number): ShownLine {
  let start = row
  while (start > 0 && buffer.getLine(start)?.isWrapped) start--
  let end = start
  let text = ""
  do text += buffer.getLine(end++)?.translateToString(true) ?? ""
  while (end < buffer.length && buffer.getLine(end)?.isWrapped)
  return { text: oneLine(text), start, end }
}
