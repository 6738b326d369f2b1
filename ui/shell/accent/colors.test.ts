import { assert, test } from "vitest"
import { blendAccents, hexToRgb, isHexColor, lightenAccent, rotateHue } from "./colors.ts"

test("the default accent gives its two companions", () => {
  const accent = hexToRgb("#7AA2F7")
  assert.deepEqual([...accent], [122, 162, 247])
  assert.deepEqual([...lightenAccent(accent)], [159, 188, 249])
  assert.deepEqual([...rotateHue(accent, -28)], [122, 220, 247])
})

test("a grey stays grey, and a hue wraps around", () => {
  assert.deepEqual([...rotateHue([90, 90, 90], 120)], [90, 90, 90])
  assert.deepEqual([...rotateHue([255, 0, 0], -120)], [0, 0, 255])
  assert.deepEqual([...rotateHue([255, 0, 0], 120)], [0, 255, 0])
})

test("only six hexadecimal digits are an accent", () => {
  assert.deepEqual(["#7aA2f7", "#7AF", "blue", "7AA2F7"].map(isHexColor), [true, false, false, false])
})

test("a change of accent begins and ends exactly", () => {
  assert.deepEqual([...blendAccents([0, 10, 20], [100, 110, 20], 0)], [0, 10, 20])
  assert.deepEqual([...blendAccents([0, 10, 20], [100, 110, 20], 0.5)], [50, 60, 20])
  assert.deepEqual([...blendAccents([0, 10, 20], [100, 110, 20], 1)], [100, 110, 20])
})
