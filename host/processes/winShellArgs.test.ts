import { assert, test } from "vitest"
import { winShellArgs } from "./winShellArgs.ts"

/** What the interpreter makes of a text in one reading. */
const read = (text: string) => text.replace(/\^(.)/g, "$1")

const cases = [
  ["plain", '"plain"'],
  ["two words", '"two words"'],
  ['say "hi" & del', String.raw`"say \"hi\" & del"`],
  ["C:\\folder\\", String.raw`"C:\folder\\"`],
  [String.raw`a\"b`, String.raw`"a\\\"b"`],
  ["100% ^of\r\nit", '"100% ^of it"'],
] as const

for (const [argument, arrives] of cases) {
  test(`a launcher gets ${JSON.stringify(argument)} as one argument`, () => {
    const [, , , line = ""] = winShellArgs("C:\\Program Files\\tool.cmd", [argument])
    const written = line.slice(1, -1)
    assert.equal(written.replace(/ .*/, ""), "C:\\Program^")
    const [, given = ""] = written.split("tool.cmd ")
    assert.equal(read(read(given)), arrives)
    // No character that means something to the interpreter is left bare, in either reading.
    for (const text of [given, read(given)]) assert.notMatch(text.replace(/\^./g, ""), /[%!"<>&|]/)
  })
}
