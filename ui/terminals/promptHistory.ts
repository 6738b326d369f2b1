import type { IBuffer, IMarker, Terminal } from "@xterm/xterm"
import { typedLine } from "./typedLine.ts"

/** A command line that the user entered. Its marker moves with the output, and goes when the line leaves the history. */
export interface PromptMarker {
  readonly id: number
  readonly text: string
  readonly marker: IMarker
}

/** A line that was entered, and whose echo may still be on its way. */
interface Entered extends PromptMarker {
  /** How many lines were entered ahead of it at the same place, as in a pasted block. */
  readonly linesAhead: number
}

/** What is typed after such a line must not appear in a list, even where the program shows it. */
const SECRET_PROMPT = /\b(?:password|pass ?phrase|passcode|pin|token|secret|otp|api key|verification code)\b.*[:?]\s*$/i
const QUESTION = /[:?：]$/

/** Lists the command lines that go through `read`, oldest first. What the terminal has not shown is never listed. */
export function createPromptHistory(terminal: Terminal, onChange: (prompts: readonly PromptMarker[]) => void) {
  const { normal } = terminal.buffer
  let prompts: readonly PromptMarker[] = []
  let waiting: readonly Entered[] = []
  let line = ""
  let lastId = 0
  const cursorRow = () => normal.baseY + normal.cursorY
  const change = (next: readonly PromptMarker[]) => {
    prompts = next
    onChange(prompts)
  }

  /** Answers whether its fate is decided. */
  const settle = ({ id, text: typed, marker, linesAhead }: Entered): boolean => {
    if (marker.isDisposed) return true
    let shown = lineAt(normal, marker.line)
    for (let ahead = 0; ahead < linesAhead && !isEchoed(typed, shown.text); ahead++) shown = lineAt(normal, shown.end)
    const isShown = isEchoed(typed, shown.text)
    if (!isShown && cursorRow() < shown.end) return false
    // A line from the shell's history or completion was never typed like that, but it stands there.
    const text = isShown ? typed : linesAhead > 0 || QUESTION.test(shown.text) ? "" : shown.text
    if (!text) marker.dispose()
    else {
      marker.onDispose(() => change(prompts.filter((other) => other.id !== id)))
      change([...prompts, { id, text, marker }].sort((a, b) => a.id - b.id))
    }
    return true
  }
  const settleAll = () => {
    waiting = waiting.filter((entered) => !settle(entered))
  }
  terminal.onWriteParsed(settleAll)

  const enter = (typed: string) => {
    const { text } = lineAt(normal, cursorRow())
    if (SECRET_PROMPT.test(text) || SECRET_PROMPT.test(withoutEcho(text, oneLine(typed)))) return
    const marker = terminal.registerMarker(0)
    if (!marker) return
    const linesAhead = waiting.filter((other) => other.marker.line === marker.line).length
    waiting = [...waiting, { id: ++lastId, text: oneLine(typed), marker, linesAhead }]
  }
  return {
    read(piece: string) {
      // What a program on the whole screen is told is no part of a command line.
      line = terminal.buffer.active.type === "alternate" ? "" : typedLine(line, piece, enter)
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

/** The whole line that a row belongs to, and the row after it. */
function lineAt(buffer: IBuffer, row: number): { readonly text: string; readonly end: number } {
  let end = row
  while (end > 0 && buffer.getLine(end)?.isWrapped) end--
  let text = ""
  do text += buffer.getLine(end++)?.translateToString(true) ?? ""
  while (end < buffer.length && buffer.getLine(end)?.isWrapped)
  return { text: oneLine(text), end }
}
