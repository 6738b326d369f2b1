import { afterEach, assert, test, vi } from "vitest"
import { clampAssistantWidth } from "./assistantWidth.ts"

const widths = [
  [1200, 2000, 900],
  [1200, 500.6, 501],
  [800, 2000, 640],
  [400, 2000, 360],
  [1600, 100, 360],
] as const

afterEach(() => void vi.unstubAllGlobals())

for (const [windowWidth, wished, expected] of widths) {
  test(`in a window of ${windowWidth}, ${wished} becomes ${expected}`, () => {
    vi.stubGlobal("innerWidth", windowWidth)
    assert.equal(clampAssistantWidth(wished), expected)
  })
}
