import type { Terminal } from "@xterm/xterm"
import type { TerminalScreenSnapshot } from "../state/terminalOutput.ts"

const HISTORY_ROWS = 240

/** The text that a terminal shows, with some of what has scrolled away, in the lines that were printed. */
export function snapshotTerminalScreen(terminal: Pick<Terminal, "buffer" | "rows">): TerminalScreenSnapshot {
  const { active } = terminal.buffer
  const isAltScreen = active.type === "alternate"
  const count = isAltScreen ? terminal.rows : Math.min(terminal.rows + HISTORY_ROWS, active.length)
  const first = isAltScreen ? active.baseY : active.length - count
  const lines: string[] = []
  for (let row = first; row < first + count; row++) {
    const line = active.getLine(row)
    const shown = line?.translateToString(true) ?? ""
    // A program that draws the whole screen may also fill its rows one after the other.
    if (line?.isWrapped && !isAltScreen && lines.length > 0) lines[lines.length - 1] += shown
    else lines.push(shown)
  }
  return {
    text: lines
      .map((line) => line.trimEnd())
      .join("\n")
      .trimEnd(),
    isAltScreen,
  }
}
