import { assert, test } from "vitest"
import { cleanTerminalText } from "./cleanTerminalText.ts"

const ESC = "\u001b"
const cases = [
  ["colours go", `${ESC}[1;31mred${ESC}[0m`, "red"],
  ["window titles go", `${ESC}]0;title\u0007text`, "text"],
  ["a redrawn line becomes a line", "10%\r20%", "10%\n20%"],
  ["line ends stay", "a\r\nb", "a\r\nb"],
  ["a digit may end a sequence", `${ESC}[12X`, "X"],
  ["what is no sequence stays", `${ESC}!`, `${ESC}!`],
  ["nothing gives nothing", undefined, ""],
] as const

for (const [name, text, expected] of cases) test(name, () => assert.equal(cleanTerminalText(text), expected))

test("no output takes long to read", () => {
  const hostile = `${ESC}[1${";".repeat(64_000)}!`
  const start = performance.now()
  cleanTerminalText(hostile.repeat(4))
  assert.isBelow(performance.now() - start, 5000)
})

test("removes exactly what the usual pattern for such sequences removes", () => {
  // The pattern is fine for short texts.
  const usual =
    // biome-ignore lint/suspicious/noControlCharactersInRegex: it is about control characters
    /[\u001B\u009B][[\]()#;?]*(?:(?:(?:[a-zA-Z\d]*(?:;[a-zA-Z\d]*)*)?\u0007)|(?:(?:\d{1,4}(?:;\d{0,4})*)?[\dA-PR-TZcf-ntqry=><~]))/g
  const signs = [ESC, ESC, "[", "]", ";", "1", "2", "m", "X", "K", "\u0007", " ", "?"]
  let seed = 7
  const next = () => {
    seed = (seed * 1103515245 + 12345) % 2 ** 31
    return signs[Math.floor(seed / 65536) % signs.length]
  }
  for (let round = 0; round < 3000; round++) {
    const text = Array.from({ length: 14 }, next).join("")
    assert.equal(cleanTerminalText(text), text.replace(usual, ""), JSON.stringify(text))
  }
})
