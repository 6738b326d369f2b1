import { afterEach, assert, test, vi } from "vitest"
import { assistantWidthBeside, clampAssistantWidth, hasRoomBesideAssistant } from "./assistantWidth.ts"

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

test("in a small window it gives way to the view, and one that is smaller still has room for the Assistant alone", () => {
  const widths = [1200, 720, 620].map((windowWidth) =>
    (["sessions", "library"] as const).map((tab) => assistantWidthBeside(tab, 460, windowWidth)),
  )
  assert.deepEqual(widths, [
    [460, 460],
    [460, 360],
    [372, 360],
  ])
  assert.deepEqual([620, 600].map(hasRoomBesideAssistant), [true, false])
})
