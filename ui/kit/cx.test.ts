import { assert, test } from "vitest"
import { cx } from "./cx.ts"

test("class names of any form are joined, and what is off is left out", () => {
  assert.equal(cx("a", false, ["b", ["c", null]], { d: true, e: 0 }, 0, "", undefined), "a b c d")
})
