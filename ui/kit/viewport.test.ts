import { assert, test } from "vitest"
import { tileGridSize } from "../shell/tiles/tileGridSize.ts"
import { describeViewport } from "./viewport.ts"

const windows = [
  [699, 900, "mobile"],
  [700, 460, "short landscape"],
  [1000, 500, "short landscape"],
  [800, 459, "mobile short landscape"],
  [639, 1000, "mobile stack"],
  [650, 1000, "mobile"],
  [1320, 860, "landscape"],
] as const

for (const [width, height, expected] of windows) {
  test(`a window of ${width} x ${height} is ${expected}`, () => {
    const { isMobile, isStack, isShort, isLandscape } = describeViewport(width, height)
    const kinds = [isMobile && "mobile", isStack && "stack", isShort && "short", isLandscape && "landscape"]
    assert.equal(kinds.filter(Boolean).join(" "), expected)
  })
}

test("panels fill a grid that is at least as wide as high", () => {
  const sizes = [0, 1, 2, 3, 4, 5, 7, 10].map((count) => Object.values(tileGridSize(count)).join("x"))
  assert.deepEqual(sizes, ["1x1", "1x1", "2x1", "2x2", "2x2", "3x2", "3x3", "4x3"])
})
