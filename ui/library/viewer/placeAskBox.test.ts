import { assert, test } from "vitest"
import { placeAskBox } from "./placeAskBox.ts"

const area = { width: 800, height: 600 }
const cases: readonly [name: string, section: [number, number, number, number], expected: [number, number]][] = [
  ["below the section", [100, 50, 200, 100], [100, 160]],
  ["above one at the lower edge", [100, 450, 200, 100], [100, 268]],
  ["over a section that fills the view", [100, 20, 200, 560], [100, 10]],
  ["at the lower edge for one below the view", [100, 700, 200, 100], [100, 418]],
  ["inside the right edge", [790, 50, 10, 10], [406, 70]],
  ["inside the left edge", [-20, 50, 10, 10], [10, 70]],
]
for (const [name, [x, y, w, h], [left, top]] of cases) {
  test(name, () => assert.deepEqual(placeAskBox({ x, y, w, h }, 1, area), { left, top }))
}
test("in a document that is drawn smaller", () => {
  assert.deepEqual(placeAskBox({ x: 200, y: 100, w: 10, h: 100 }, 0.5, area), { left: 100, top: 110 })
})
