import { assert, test } from "vitest"
import { highlightPieces } from "./highlightPieces.ts"

test("words are marked as they are written, up to a limit", () => {
  const marks = (text: string, term: string) => highlightPieces(text, term).filter(({ isMarked }) => isMarked).length
  assert.deepEqual(
    highlightPieces("An Ant", "an").map(({ text, isMarked }) => (isMarked ? `<${text}>` : text)),
    ["<An>", " ", "<An>", "t"],
  )
  assert.deepEqual(highlightPieces("abc", ""), [{ text: "abc", isMarked: false }])
  assert.deepEqual([marks("-a".repeat(99), "a"), marks("a-".repeat(99), "a"), marks("a".repeat(99), "a")], [20, 21, 40])
})
