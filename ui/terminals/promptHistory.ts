import type { IMarker, Terminal } from "@xterm/xterm"
import { typedLine } from "./typedLine.ts"

/** A command line that the user entered. Its marker moves with the output, and goes when the line leaves the history. */
export interface PromptMarker {
  readonly id: number
  readonly text: string
  readonly marker: IMarker
}

/** What is typed after such a line is not shown, and must not appear in a list either. */
const SECRET_PROMPT = /\b(?:password|passphrase|passcode|pin|token|secret|otp|verification code)\b[^:?]*[:?]\s*$/i

/** Lists the command lines that go through `read`, oldest first. */
export function createPromptHistory(terminal: Terminal, onChange: (prompts: readonly PromptMarker[]) => void) {
  let prompts: readonly PromptMarker[] = []
  let line = ""
  let lastId = 0
  const change = (next: readonly PromptMarker[]) => {
    prompts = next
    onChange(prompts)
  }
  const enter = (typed: string) => {
    const { active } = terminal.buffer
    const shown = active.getLine(active.baseY + active.cursorY)?.translateToString(true) ?? ""
    if (SECRET_PROMPT.test(shown)) return
    // A line from the shell's history or completion was never typed, but it stands there.
    const text = (typed.trim() || shown).replace(/\s+/g, " ").trim()
    const marker = text ? terminal.registerMarker(0) : undefined
    if (!marker) return
    const prompt = { id: ++lastId, text, marker }
    marker.onDispose(() => change(prompts.filter((other) => other !== prompt)))
    change([...prompts, prompt])
  }
  return {
    read(piece: string) {
      // What a program on the whole screen is told is no part of a command line.
      line = terminal.buffer.active.type === "alternate" ? "" : typedLine(line, piece, enter)
    },
  }
}
