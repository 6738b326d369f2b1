import type { PDFiumPage } from "@hyzyla/pdfium"
import type { Box } from "../appearance.ts"
import { engineOf } from "../text/engine.ts"
import type { Point } from "../text/point.ts"

/** A part of a page as a picture, upright in the space of the page however that is turned for reading. */
export interface PartPicture {
  readonly width: number
  readonly height: number
  /** Red, green, blue and one more byte for each pixel. */
  readonly data: Uint8Array
  /** Its edges on the page. */
  readonly box: Box
}

const FINE_GRID = 1_000_000
const WHITE = 0xffffffff
const WITH_COMMENTS = 1
const RED_FIRST = 16

interface Options {
  /** Pixels for each point. */
  readonly scale: number
  readonly withComments?: boolean
  /** What is left out of it. */
  readonly without?: ReadonlySet<number>
}

export function drawPart(page: PDFiumPage, [left, bottom, right, top]: Box, options: Options): PartPicture {
  const { module: engine, pageIdx } = engineOf(page)
  const { scale, withComments = false, without = new Set() } = options
  const turned = engine._FPDFPage_GetRotation(pageIdx)
  const upright = (4 - turned) % 4
  const { originalWidth, originalHeight } = page.getOriginalSize()
  const [pageWidth, pageHeight] = turned % 2 === 0 ? [originalWidth, originalHeight] : [originalHeight, originalWidth]
  const [wholeWidth, wholeHeight] = [Math.round(pageWidth * scale), Math.round(pageHeight * scale)]

  const answer = engine.wasmExports.malloc(8)
  const pixelAt = ({ x, y }: Point): Point => {
    engine._FPDF_PageToDevice(pageIdx, 0, 0, FINE_GRID, FINE_GRID, upright, x, y, answer, answer + 4)
    const view = new DataView(engine.HEAPU8.buffer)
    const part = (place: number) => view.getInt32(answer + place, true) / FINE_GRID
    return { x: part(0) * wholeWidth, y: part(4) * wholeHeight }
  }
  const [from, to] = [pixelAt({ x: left, y: top }), pixelAt({ x: right, y: bottom })]
  engine.wasmExports.free(answer)
  const [column, row] = [Math.floor(from.x), Math.floor(from.y)]
  const width = Math.max(1, Math.ceil(to.x) - column)
  const height = Math.max(1, Math.ceil(to.y) - row)

  for (const object of without) engine._FPDFPageObj_SetIsActive(object, 0)
  const bitmap = engine._FPDFBitmap_Create(width, height, 0)
  engine._FPDFBitmap_FillRect(bitmap, 0, 0, width, height, WHITE)
  const flags = RED_FIRST + (withComments ? WITH_COMMENTS : 0)
  engine._FPDF_RenderPageBitmap(bitmap, pageIdx, -column, -row, wholeWidth, wholeHeight, upright, flags)
  const start = engine._FPDFBitmap_GetBuffer(bitmap)
  const data = engine.HEAPU8.slice(start, start + width * height * 4)
  engine._FPDFBitmap_Destroy(bitmap)
  for (const object of without) engine._FPDFPageObj_SetIsActive(object, 1)

  const [perColumn, perRow] = [pageWidth / wholeWidth, pageHeight / wholeHeight]
  const [edge, upperEdge] = [left - (from.x - column) * perColumn, top + (from.y - row) * perRow]
  return { width, height, data, box: [edge, upperEdge - height * perRow, edge + width * perColumn, upperEdge] }
}

type Rgb = readonly [red: number, green: number, blue: number]

/** Sharper than anybody sees, and coarser than what packed pictures blur. */
const ALIKE = 10

/** The one colour that a part has all over; nothing when something stands out from it. */
export function onlyColor({ data }: PartPicture): Rgb | undefined {
  const first = colorAt(data, 0)
  for (let at = 4; at < data.length; at += 4) if (distance(data, at, first) > ALIKE) return undefined
  return first
}

/** Whether a line of text or its side runs along the edges of the page. */
export const isUpright = (angle: number): boolean => Math.abs(Math.sin(2 * angle)) < 0.001

/** Whether nothing begins or ends along a line of text, so that its words can move in it. */
export function isSameAlong(picture: PartPicture, angle: number): boolean {
  const { width, height, data } = picture
  if (!isUpright(angle)) return onlyColor(picture) !== undefined
  const isAcross = Math.abs(Math.cos(angle)) > 0.5
  for (let row = 0; row < height; row++)
    for (let column = 0; column < width; column++) {
      const first = isAcross ? row * width : column
      if (distance(data, (row * width + column) * 4, colorAt(data, first * 4)) > ALIKE) return false
    }
  return true
}

/** A stripe that goes from its first row or column of pixels on. */
interface Band {
  readonly from: number
  /** Columns and not rows. */
  readonly isUpright: boolean
  /** Parts from 0 to 1. */
  readonly color: Rgb
}

/** The stripes that a part is made of; nothing when it shows anything else. */
export function bandsOf(picture: PartPicture): Band[] | undefined {
  const { width, height, data } = picture
  const isUpright = !isSameAlong(picture, 0)
  if (isUpright && !isSameAlong(picture, Math.PI / 2)) return undefined
  const bands: Band[] = []
  let last: Rgb | undefined
  for (let from = 0; from < (isUpright ? width : height); from++) {
    const color = colorAt(data, 4 * from * (isUpright ? 1 : width))
    if (last?.every((part, index) => part === color[index])) continue
    bands.push({ from, isUpright, color: [color[0] / 255, color[1] / 255, color[2] / 255] })
    last = color
  }
  return bands
}

/** The colour of most of a part, which is that of the paper in a scan. */
export function mainColor({ data }: PartPicture): Rgb {
  const counts = new Map<string, { count: number; color: Rgb }>()
  for (let at = 0; at < data.length; at += 4) {
    const color = colorAt(data, at)
    const key = color.map((part) => part >> 3).join()
    const known = counts.get(key)
    if (known) known.count++
    else counts.set(key, { count: 1, color })
  }
  return [...counts.values()].reduce((most, one) => (one.count > most.count ? one : most)).color
}

/** Whether two pictures of a part differ within a box. */
export function differs(one: PartPicture, other: PartPicture, box: Box): boolean {
  const [left, bottom, right, top] = one.box
  const [perColumn, perRow] = [one.width / (right - left), one.height / (top - bottom)]
  const columns = [box[0] - left, box[2] - left].map((place) => Math.round(place * perColumn))
  const rows = [top - box[3], top - box[1]].map((place) => Math.round(place * perRow))
  for (let row = Math.max(0, rows[0]!); row < Math.min(one.height, Math.max(rows[1]!, rows[0]! + 1)); row++)
    for (
      let column = Math.max(0, columns[0]!);
      column < Math.min(one.width, Math.max(columns[1]!, columns[0]! + 1));
      column++
    ) {
      const at = (row * one.width + column) * 4
      if (distance(one.data, at, colorAt(other.data, at)) > ALIKE) return true
    }
  return false
}

const colorAt = (data: Uint8Array, at: number): Rgb => [data[at]!, data[at + 1]!, data[at + 2]!]

const distance = (data: Uint8Array, at: number, [red, green, blue]: Rgb): number =>
  Math.max(Math.abs(data[at]! - red), Math.abs(data[at + 1]! - green), Math.abs(data[at + 2]! - blue))
