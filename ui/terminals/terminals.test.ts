import type { Terminal } from "@xterm/xterm"
import { assert, test } from "vitest"
import { createPromptHistory } from "./promptHistory.ts"
import { snapshotTerminalScreen } from "./terminalScreen.ts"
import { typedLine } from "./typedLine.ts"

const typed: readonly [name: string, pieces: readonly string[], lines: readonly string[]][] = [
  ["letters make a line", ["git st", "atus", "\r"], ["git status"]],
  ["corrections count", ["gti\x7f\x7fit status\r"], ["git status"]],
  ["Ctrl+C gives the line up", ["rm\x03", "ls\r"], ["ls"]],
  ["the shell's history is not typed", ["abc", "\x1b[A", "\r"], [""]],
  ["a pasted block is several lines", ["a\nb\nc\n"], ["a", "b", "c"]],
  ["marks around it do not count", ["\x1b[200~npm run\rnpm test\x1b[201~", "\r"], ["npm run", "npm test"]],
]
for (const [name, pieces, lines] of typed) {
  test(name, () => {
    const entered: string[] = []
    pieces.reduce((line, piece) => typedLine(line, piece, (whole) => entered.push(whole)), "")
    assert.deepEqual(entered, lines)
  })
}

test("keys for a program on the whole screen are no part of the next command line", () => {
  const active = { type: "normal", baseY: 0, cursorY: 0, getLine: () => undefined }
  const terminal = { buffer: { active }, registerMarker: () => ({ onDispose() {} }) } as unknown as Terminal
  let lines: readonly string[] = []
  const history = createPromptHistory(terminal, (prompts) => {
    lines = prompts.map(({ text }) => text)
  })
  history.read("less notes.md\r")
  active.type = "alternate"
  for (const key of ["/milk", "\r", "q"]) history.read(key)
  active.type = "normal"
  history.read("ls\r")
  assert.deepEqual(lines, ["less notes.md", "ls"])
})

function screen(lines: readonly string[], rows: number, type: "normal" | "alternate") {
  const getLine = (row: number) => (lines[row] === undefined ? undefined : { translateToString: () => lines[row]! })
  const active = { type, length: lines.length, baseY: Math.max(0, lines.length - rows), getLine }
  return { rows, buffer: { active } } as unknown as Pick<Terminal, "buffer" | "rows">
}

test("a screen comes with a part of its history, a full-screen program's alone", () => {
  const lines = [...Array.from({ length: 1000 }, (_, row) => `line ${row} `), " ", ""]
  const normal = snapshotTerminalScreen(screen(lines, 30, "normal"))
  assert.equal(normal.text.split("\n")[0], "line 732")
  assert.equal(normal.text.split("\n").at(-1), "line 999")
  const alternate = snapshotTerminalScreen(screen(lines.slice(0, 30), 30, "alternate"))
  assert.deepEqual([alternate.isAltScreen, alternate.text.split("\n").length], [true, 30])
})
