import { Terminal } from "@xterm/xterm"
import { assert, test, vi } from "vitest"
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

/** What the shell prints and what the user types, by turns. */
const sessions: readonly [name: string, turns: readonly string[], listed: readonly string[]][] = [
  ["a command is listed", ["$ ", "ls", "ls", "\r"], ["ls"]],
  ["also when its echo is late", ["$ ", "ls -l\r", "ls", "", " -l\r\n"], ["ls -l"]],
  ["or it fills two rows", ["$ ", `${"x".repeat(90)}\r`, `${"x".repeat(90)}\r\n`], ["x".repeat(90)]],
  ["or it is pasted with others", ["$ ", "one\rtwo\r", "one\r\ntwo\r\n"], ["one", "two"]],
  [
    "and no output for an empty line after them",
    ["$ ", "\x1b[200~echo a\recho b\r\x1b[201~", "echo a\r\necho b\r\n", "\r", "\r\na\r\nb\r\n$ "],
    ["echo a", "echo b"],
  ],
  ["a recalled one as it stands there", ["$ ", "\x1b[A", "make", "\r", "\r\n"], ["$ make"]],
  ["and a completed one", ["$ ", "cd s\tu\t", "cd src/ui/", "\r", "\r\n"], ["$ cd src/ui/"]],
  [
    "no password for an address",
    ["Password for 'https://a@example.com': ", "hunter2\r", "\r\npassword=hunter2\r\n"],
    [],
  ],
  ["none in another language", ["[sudo] Passwort für root: ", "root\r", "\r\n"], []],
  ["none that nobody asked for aloud", ["", "hunter2\r", "\r\n"], []],
  ["no key, though it is shown", ["Enter API key: ", "sk-1\r", "sk-1\r\n"], []],
  ["also while it is typed", ["Enter API key: ", "sk", "sk", "-1", "-", "\r", "1\r\n"], []],
  ["no keys for a program on the whole screen", ["\x1b[?1049h", "/milk\rq", "\x1b[?1049l$ ", "ls\r", "ls"], ["ls"]],
]
for (const [name, turns, listed] of sessions) {
  test(`in the list of prompts: ${name}`, async () => {
    const terminal = new Terminal({ allowProposedApi: true })
    let lines: readonly string[] = []
    const history = createPromptHistory(terminal, (prompts) => {
      lines = prompts.map(({ text }) => text)
    })
    for (const [index, text] of turns.entries()) {
      if (index % 2) history.read(text)
      else await new Promise<void>((resolve) => terminal.write(text, resolve))
    }
    assert.deepEqual(lines, listed)
    terminal.dispose()
  })
}

test("a long paste is looked through once", async () => {
  const terminal = new Terminal({ allowProposedApi: true })
  let count = 0
  const history = createPromptHistory(terminal, (prompts) => {
    count = prompts.length
  })
  const lines = Array.from({ length: 400 }, (_, index) => `line ${index}`)
  const look = vi.spyOn(terminal.buffer.normal, "getLine")
  history.read(`${lines.join("\r")}\r`)
  for (const line of lines) await new Promise<void>((resolve) => terminal.write(`${line}\r\n`, resolve))
  assert.equal(count, lines.length)
  assert.isBelow(look.mock.calls.length, 10 * lines.length)
  terminal.dispose()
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
