import { assert, test } from "vitest"
import { ansiStripper } from "../stripAnsi.ts"
import { SignInOutput } from "./signInOutput.ts"

const cases: readonly (readonly [string, readonly string[], readonly string[]])[] = [
  [
    "an address in pieces is opened whole",
    ["see https://x.ai/log", "in?a=1", "&b=2 now"],
    ["https://x.ai/login?a=1&b=2"],
  ],
  [
    "an address at the very end is complete after a pause",
    ["see https://x.ai/login", "(pause)"],
    ["https://x.ai/login"],
  ],
  [
    "only the sign-in page is opened, and once",
    ["https://example.com/ https://x.ai/1 https://x.ai/2 "],
    ["https://x.ai/1"],
  ],
  ["a question is answered once", ["Go on? (y/N) ", "\r\n", "Press Enter"], ["confirmation", "confirmation"]],
  ["nothing is pressed while a code is awaited", ["Verification code: ", "press enter"], ["code"]],
  [
    "after the code, questions are answered again",
    ["Enter your code", "(code)", "Press ENTER"],
    ["code", "confirmation"],
  ],
  ["colours and links hide nothing", ["\x1b]8;;x\x07\x1b[3", "2mPaste code\x1b[0m", "\x1b]8;;\x07"], ["code"]],
]

for (const [name, pieces, expected] of cases) {
  test(name, () => {
    const output = new SignInOutput(["x.ai"])
    const strip = ansiStripper()
    const wishes = pieces.flatMap((piece) => {
      if (piece === "(pause)") return output.settle()
      if (piece !== "(code)") return output.take(strip(piece))
      output.codeSent()
      return []
    })
    assert.deepEqual(
      wishes.map((wish) => (wish.kind === "address" ? wish.url : wish.kind)),
      expected,
    )
  })
}
