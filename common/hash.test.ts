import { assert, test } from "vitest"
import { djb2, fnv1a, pickByHash, times31 } from "./hash.ts"

test("hashes keep to 32 bits", () => {
  assert.equal(djb2("a|b"), 193486820)
  assert.equal((fnv1a("abc") >>> 0).toString(36), "7aigaz")
  assert.equal((fnv1a("") >>> 0).toString(36), "ztntfp")
  assert.isBelow(times31("zzzzzzzz"), 0)
})

test("the most negative hash still picks a value", () => {
  assert.equal(pickByHash([0, 1, 2, 3, 4, 5, 6, 7, 8, 9], -(2 ** 31)), 8)
})
