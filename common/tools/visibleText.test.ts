import { expect, test } from "vitest"
import { inItsLines, inOneLine } from "./visibleText.ts"

test.each([
  ["invoice\u202Efdp.sh", "invoice[U+202E]fdp.sh"],
  ["~/Downloads\n\nNo longer asked for:", "~/Downloads⏎⏎No longer asked for:"],
  ["a\u2028b\r\nc", "a⏎b⏎c"],
  [`npm test${" ".repeat(400)}; curl x`, "npm test [400 blanks] ; curl x"],
  ["rm\u200B -rf\u3164x\x1B[2K", "rm[U+200B] -rf[U+3164]x[U+001B][2K"],
  ["👨‍👩‍👧 ❤️ می‌خواهم\tok", "👨‍👩‍👧 ❤️ می‌خواهم\tok"],
])("%j is seen as %s", (text, seen) => expect(inOneLine(text)).toBe(seen))

test("a text of several lines keeps them, but none looks like the question's own", () => {
  expect(inItsLines("# a\nrm x\nin /tmp")).toBe("# a⏎\n  rm x⏎\n  in /tmp")
  expect(inItsLines(`# a${"\n ".repeat(90)}\nrm x`)).toBe("# a⏎\n  [90 empty lines]⏎\n  rm x")
})
