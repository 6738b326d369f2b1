import { setImmediate as letOthersRun } from "node:timers/promises"
import { promisify } from "node:util"
import { inflate } from "node:zlib"
import type { Bbox } from "tesseract.js"

/** A picture without colours. Each dot takes a bit when it is black and white, or a byte when it is grey. */
export interface Dots {
  readonly width: number
  readonly height: number
  readonly rowLength: number
  readonly bytes: Buffer
}

/**
 * What runs on for 32 dots is longer than a stroke of a letter: four whole bytes of a row, or as many rows as these steps
 * add up to.
 */
export const ALONG_ROW = Buffer.alloc(4, 0xff)
const DOWN_ROWS = [1, 2, 4, 8, 16]

/** So that nothing else waits for a large picture. */
export const ROWS_AT_ONCE = 128

/** The dots from which on 32 are set one below another. */
export function runningDown({ rowLength, bytes }: Dots): Buffer {
  const running = Buffer.from(bytes)
  for (const step of DOWN_ROWS) {
    const end = running.length - step * rowLength
    for (let at = 0; at < end; at++) running[at]! &= running[at + step * rowLength]!
    running.fill(0, Math.max(0, end))
  }
  return running
}

/** A picture as the recognition takes it, with a byte for each dot. */
export const greyPicture = (width: number, height: number, bytes: Buffer): Buffer =>
  Buffer.concat([Buffer.from(`P5 ${width} ${height} 255\n`), bytes])

/** A picture in black and white with nothing but what it has in some places. */
export function onlyIn(places: readonly Bbox[], { width, height, rowLength, bytes }: Dots): Buffer {
  const kept = Buffer.alloc(width * height, 0xff)
  for (const { x0, x1, y0, y1 } of places)
    for (let y = Math.max(0, y0); y < Math.min(height, y1); y++)
      for (let x = Math.max(0, x0); x < Math.min(width, x1); x++)
        if (!isSet({ rowLength, bytes }, x, y)) kept[y * width + x] = 0
  return greyPicture(width, height, kept)
}

/** Whether a dot of a picture in black and white is white. */
export const isSet = ({ rowLength, bytes }: Pick<Dots, "rowLength" | "bytes">, x: number, y: number): boolean =>
  ((bytes[y * rowLength + (x >> 3)]! << (x & 7)) & 128) !== 0

/** Reads a PNG as the recognition makes them: without colours, and not interlaced. */
export async function dotsOf(png: Buffer): Promise<Dots> {
  const [width, height, bits] = [png.readUInt32BE(16), png.readUInt32BE(20), png[24]!]
  const parts: Buffer[] = []
  for (let at = 8; at < png.length; at += 12 + png.readUInt32BE(at))
    if (png.toString("latin1", at + 4, at + 8) === "IDAT")
      parts.push(png.subarray(at + 8, at + 8 + png.readUInt32BE(at)))
  const packed = await promisify(inflate)(Buffer.concat(parts))
  const rowLength = Math.ceil((width * bits) / 8)
  const bytes = Buffer.alloc(rowLength * height)
  let above = Buffer.alloc(rowLength)
  for (let y = 0; y < height; y++) {
    if (y % ROWS_AT_ONCE === 0) await letOthersRun()
    const start = y * (rowLength + 1)
    const row = bytes.subarray(y * rowLength, (y + 1) * rowLength)
    packed.copy(row, 0, start + 1, start + 1 + rowLength)
    addNeighbours(packed[start]!, row, above)
    above = row
  }
  return { width, height, rowLength, bytes }
}

/** The bytes of a row are stored as what they differ from their neighbours by, in the way that its filter tells. */
function addNeighbours(filter: number, row: Buffer, above: Buffer): void {
  if (filter === 0) return
  let [left, corner] = [0, 0]
  for (let x = 0; x < row.length; x++) {
    const up = above[x]!
    if (filter === 1) row[x]! += left
    else if (filter === 2) row[x]! += up
    else if (filter === 3) row[x]! += (left + up) >> 1
    else row[x]! += nearest(left, up, corner)
    left = row[x]!
    corner = up
  }
}

function nearest(left: number, up: number, corner: number): number {
  const [toLeft, toUp, toCorner] = [Math.abs(up - corner), Math.abs(left - corner), Math.abs(left + up - 2 * corner)]
  if (toLeft <= toUp && toLeft <= toCorner) return left
  return toUp <= toCorner ? up : corner
}
