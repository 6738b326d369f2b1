import { assert, test } from "vitest"
import type { PageGlyphs } from "./glyphs.ts"
import { placeSlices } from "./placeSlices.ts"
import type { PdfTextRun } from "./textRun.ts"

const WIDTH = 10
const run: PdfTextRun = { str: "Li paid 40", x: 0, y: 0, w: 100, size: 12, angle: 0, endsLine: true }

/** A page that draws the run, as the rasteriser reads it. */
function drawn(text: string): PageGlyphs {
  const cellOf = (index: number) => [
    { x: WIDTH * index, y: 0 },
    { x: WIDTH * (index + 1), y: WIDTH },
  ]
  const page = {
    count: text.length,
    textOf: (index: number) => text[index]!,
    originOf: (index: number) => cellOf(index)[0]!,
    cellOf,
    inkOf: cellOf,
    isUnseen: () => false,
    replacements: () => [],
  }
  return page as unknown as PageGlyphs
}

test.each([
  ["Li paid 40", 20, false],
  ["LI PAID 40", 20, false],
  ["?? paid 40", 100, true],
])("a name in a line that the page draws as %s is hidden up to %i", (text, end, coversMore) => {
  const [name] = placeSlices([run], [{ run: 0, from: 0, to: 2 }], drawn(text))
  assert.equal(name!.cover.x1, end)
  assert.equal(name!.coversMore, coversMore)
})
