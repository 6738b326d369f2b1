import type { Terminal } from "@xterm/xterm"
import type { TerminalScreenSnapshot } from "../state/terminalOutput.ts"

const HISTORY_ROWS = 240

/** The text that a terminal shows, with some of what has scrolled away. */
export function snapshotTerminalScreen(terminal: Pick<Terminal, "buffer" | "rows">): TerminalScreenSnapshot {
  const { active } = terminal.buffer
  const isAltScreen = active.type === "alternate"
  const count = isAltScreen ? terminal.rows : Math.min(terminal.rows + HISTORY_ROWS, active.length)
  const first = isAltScreen ? active.baseY : active.length - count
  const lines = Array.from({ length: count }, (_, row) => active.getLine(first + row)?.translateToString(true) ?? "")
  return {
    text: lines
      .map((line) => line.trimEnd())
      .join("\n")
      .trimEnd(),
    isAltScreen,
  }
}
