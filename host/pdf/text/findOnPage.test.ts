import { assert, test } from "vitest"
import { bounds, findOnPage, linesOf, type Measure } from "./findOnPage.ts"
import { layerOf, type PageTextLayer } from "./textLayer.ts"
import type { PdfTextRun } from "./textRun.ts"

const run = (str: string, x: number, y: number, more: Partial<PdfTextRun> = {}): PdfTextRun => ({
  str,
  x,
  y,
  w: str.length * 10,
  size: 10,
  angle: 0,
  endsLine: false,
  ...more,
})
const page = layerOf([
  run("The indemnity", 0, 100, { endsLine: true }),
  run("clause of the o\ufb03ce", 0, 80, { endsLine: true }),
  run("aaaa", 0, 60),
  run("is divi-", 50, 60, { endsLine: true }),
  run("ded, see", 0, 40),
  run("table", 300, 40, { endsLine: true }),
  run("M", 0, 20, { size: 16 }),
  run("ERGER", 10, 20),
  run("eron", 110, 20, { endsLine: true }),
  run("S E C R E T", 0, 0, { endsLine: true }),
  run("H", 100, 20),
  run("O\u2019Brie\u0301 Jean\u2011Luc Stra\u00dfe co\u00adop", 0, -20, { endsLine: true }),
  run("秘密は東", 0, -40, { endsLine: true }),
  run("京です", 0, -60),
])
const locate = (layer: PageTextLayer, wording: string, measure?: Measure) =>
  findOnPage(layer, wording).map((slices) => linesOf(layer, slices, measure))

test.each<[wording: string, lines: [text: string, x0: number, x1: number][][]]>([
  [
    "INDEMNITY\n  clause",
    [
      [
        ["indemnity", 40, 130],
        ["clause", 0, 60],
      ],
    ],
  ],
  ["| the |  | office |", [[["the o\ufb03ce", 100, 180]]]],
  ["the office", [[["the o\ufb03ce", 100, 180]]]],
  ["aa", [[["aa", 0, 20]], [["aa", 20, 40]]]],
  ["a is", [[["ais", 30, 70]]]],
  [
    "divided",
    [
      [
        ["divi-", 80, 130],
        ["ded", 0, 30],
      ],
    ],
  ],
  [
    "see table",
    [
      [
        ["see", 50, 80],
        ["table", 300, 350],
      ],
    ],
  ],
  ["Merger", [[["MERGER", 0, 60]]]],
  ["Heron", [[["Heron", 100, 150]]]],
  ["secret", [[["S E C R E T", 0, 110]]]],
  ["O'BRI\u00c9", [[["O\u2019Brie\u0301", 0, 70]]]],
  ["brie", []],
  ["Jean-Luc", [[["Jean\u2011Luc", 80, 160]]]],
  ["STRASSE", [[["Stra\u00dfe", 170, 230]]]],
  ["coop", [[["co\u00adop", 240, 290]]]],
  ["co-op", [[["co\u00adop", 240, 290]]]],
  [
    "東京",
    [
      [
        ["東", 30, 40],
        ["京", 0, 10],
      ],
    ],
  ],
  ["seetable", []],
  ["none", []],
  [" \n", []],
])("%j is found line by line", (wording, lines) => {
  const found = locate(page, wording).map((match) =>
    match.map(({ text, x0, x1 }) => [text, Math.round(x0), Math.round(x1)]),
  )
  assert.deepEqual(found, lines)
})

test.each([
  [
    "a name whose parts stand in two boxes",
    [run("ANN", 0, 100, { size: 20 }), run("Mill Lane", 200, 100, { endsLine: true }), run("LEE", 0, 76, { size: 20 })],
    "ann lee",
  ],
  [
    "a word with its large initial",
    [
      run("L", 0, 76, { size: 47, w: 30, endsLine: true }),
      run("News", 0, 140, { endsLine: true }),
      run("ee came", 32, 101),
    ],
    "lee",
  ],
  [
    "an amount that is drawn before its words",
    [
      run("90.00", 200, 88, { endsLine: true }),
      run("70.00", 200, 76, { endsLine: true }),
      run("Rent", 0, 88, { endsLine: true }),
      run("Tax", 0, 76, { endsLine: true }),
    ],
    "tax 70.00",
  ],
])("%s is found though the file draws something else between", (_, runs, wording) => {
  assert.equal(findOnPage(layerOf(runs), wording).length, 1)
  assert.equal(findOnPage(layerOf(runs), `${wording} mill`).length, 0)
})

test("the split within a run follows the widths of the letters, and text can stand upright on its side", () => {
  const measure = (text: string) => [...text].reduce((width, letter) => width + (letter === "i" ? 1 : 3), 0)
  const [line] = locate(layerOf([run("iiiim", 100, 50, { w: 70 })]), "m", measure)[0]!
  assert.deepEqual([line!.x0, line!.x1, line!.y0, line!.y1], [140, 170, 47.8, 58.6])

  const turned = layerOf([run("ab", 100, 50, { angle: Math.PI / 2 })])
  const box = bounds(locate(turned, "b")[0]!).map(Math.round)
  assert.deepEqual(box, [91, 60, 102, 70])
})
