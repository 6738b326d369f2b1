import { deflateSync } from "node:zlib"
import {
  beginMarkedContent,
  concatTransformationMatrix,
  drawObject,
  endMarkedContent,
  type PDFDocument,
  type PDFPage,
  popGraphicsState,
  pushGraphicsState,
  setCharacterSqueeze,
} from "@cantoo/pdf-lib"
import { type Box, boxAround } from "../appearance.ts"
import type { LetterStyle } from "../text/glyphs.ts"
import type { Box as TurnedBox } from "../text/placeSlices.ts"
import { turn } from "../text/point.ts"
import { markOf, type ReplacedPlace } from "../text/replacementMark.ts"
import type { Color } from "./colors.ts"
import { drawAlong, inked } from "./drawing.ts"
import { bandsOf, type PartPicture } from "./partPicture.ts"
import type { Typeset } from "./typefaces.ts"

/** A character of a run. */
export interface CharacterPlace {
  readonly run: number
  readonly at: number
}

/** New words over a part of a line. */
export interface Patch {
  readonly from: CharacterPlace
  readonly to: CharacterPlace
  readonly place: ReplacedPlace
  readonly cover: TurnedBox
  /** One colour, or what the page shows there without its words. */
  readonly ground: Color | PartPicture
  readonly texts: readonly (Typeset & Pick<LetterStyle, "color" | "opacity">)[]
  /** How far from the left the new words begin. */
  readonly indent: number
  /** How much narrower than usual the letters are. */
  readonly squeeze: number
  /** Whether words beside the new ones are drawn anew too. */
  readonly isMoved: boolean
  /** The operations that it is for. */
  readonly labels: readonly string[]
}

/** Answers what it changes of the page. */
export function drawPatch(document: PDFDocument, page: PDFPage, patch: Patch): Box {
  const { place, cover, ground, texts, indent, squeeze } = patch
  const { angle, size } = place
  const start = turn(place, -angle)
  page.pushOperators(beginMarkedContent(markOf(place)))
  if ("data" in ground) drawPicture(document, page, ground)
  drawAlong(page, angle, () => {
    const { x0, x1, y0, y1 } = cover
    if (!("data" in ground)) page.drawRectangle({ x: x0, y: y0, width: x1 - x0, height: y1 - y0, color: inked(ground) })
    page.pushOperators(setCharacterSqueeze(100 * squeeze))
    let x = start.x + indent
    for (const { text, font, color, opacity } of texts) {
      page.drawText(text, { x, y: start.y, size, font, color: inked(color), ...(opacity < 1 && { opacity }) })
      x += font.widthOfTextAtSize(text, size) * squeeze
    }
  })
  page.pushOperators(endMarkedContent())
  const corners = [cover.x0, cover.x1, start.x, start.x + place.width].flatMap((x) =>
    [cover.y0, cover.y1].map((y) => turn({ x, y }, angle)),
  )
  return boxAround(corners.flatMap(({ x, y }) => [x, y]))
}

function drawPicture({ context }: PDFDocument, page: PDFPage, picture: PartPicture): void {
  const { width, height, data, box } = picture
  const [left, bottom, right, top] = box
  const bands = bandsOf(picture)
  // Lines and coloured bars stay as sharp as they are beside it. Each goes on below the next, so that nothing shines through.
  for (const [index, { from, isUpright, color }] of (bands ?? []).entries()) {
    const [count, size] = isUpright ? [width, right - left] : [height, top - bottom]
    const [start, end] = [from, bands![index + 1]?.from ?? count].map((pixel) => (pixel * size) / count) as [
      number,
      number,
    ]
    const length = end - start + Math.min(1, (size - end) / 2)
    const place = isUpright
      ? { x: left + start, y: bottom, width: length, height: top - bottom }
      : { x: left, y: top - start - length, width: right - left, height: length }
    page.drawRectangle({ ...place, color: inked(color) })
  }
  if (bands) return
  const colors = new Uint8Array(width * height * 3)
  for (let pixel = 0; pixel < width * height; pixel++) colors.set(data.subarray(pixel * 4, pixel * 4 + 3), pixel * 3)
  const stream = context.stream(deflateSync(colors), {
    Type: "XObject",
    Subtype: "Image",
    Width: width,
    Height: height,
    ColorSpace: "DeviceRGB",
    BitsPerComponent: 8,
    Filter: "FlateDecode",
  })
  const name = page.node.newXObject("Ground", context.register(stream))
  page.pushOperators(
    pushGraphicsState(),
    concatTransformationMatrix(right - left, 0, 0, top - bottom, left, bottom),
    drawObject(name),
    popGraphicsState(),
  )
}
