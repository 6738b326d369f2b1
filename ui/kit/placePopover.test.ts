import { assert, test } from "vitest"
import { type PopoverPlacement, placePopover } from "./placePopover.ts"

const screen = { width: 1000, height: 800 }
const anchorAt = (left: number, top: number, width = 100, height = 20) => ({
  left,
  top,
  width,
  right: left + width,
  bottom: top + height,
})
const usual: PopoverPlacement = { placement: "auto", align: "left", matchWidth: false, grow: false, gap: 6 }

test("it opens upward only when there is too little room below and more above", () => {
  const panel = { width: 200, height: 200 }
  const up = (top: number, wish: Partial<PopoverPlacement> = {}, size: typeof panel | null = panel) =>
    placePopover(anchorAt(0, top), screen, size, { ...usual, ...wish }).up
  assert.deepEqual(
    [up(100), up(680), up(680, { placement: "down" }), up(10, { placement: "up" })],
    [false, true, false, true],
  )
  assert.isTrue(up(500, {}, null), "a panel that was never measured counts as 300 high")
  assert.isFalse(up(500))
})

test("it stays on the screen", () => {
  const left = (at: number, wish: Partial<PopoverPlacement>) =>
    placePopover(anchorAt(at, 0), screen, null, { ...usual, ...wish }).left
  assert.equal(left(950, { width: 300 }), 692)
  assert.equal(left(500, { width: 300, align: "right" }), 300)
  assert.equal(left(500, { width: 1200, align: "right" }), 8, "a panel wider than the screen begins at its left edge")
})

test("it takes the width of its anchor, or at least that", () => {
  const { width } = placePopover(anchorAt(0, 0, 240), screen, null, { ...usual, matchWidth: true })
  assert.equal(width, 240)
  const growing = placePopover(anchorAt(0, 0, 240), screen, null, { ...usual, matchWidth: true, grow: true })
  assert.deepEqual([growing.width, growing.minWidth], ["max-content", 240])
})
