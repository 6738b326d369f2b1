import { expect, test } from "vitest"
import { inPictureTurn } from "./pictureTurns.ts"

const cardAt = (top: number) => ({ getBoundingClientRect: () => ({ top, bottom: top + 200 }) }) as Element

test("cards that can be seen get their pictures before those that were scrolled past", async () => {
  const drawn: number[] = []
  const order = (top: number) =>
    inPictureTurn(cardAt(top), async () => {
      await Promise.resolve()
      drawn.push(top)
    })
  await Promise.all([-9000, -8000, -7000, 100, 300, 2000].map(order))
  expect(drawn).toEqual([-9000, -8000, 100, 300, 2000, -7000])
})
