import { setImmediate as letOthersRun } from "node:timers/promises"
import { promisify } from "node:util"
import { inflate } from "node:zlib"

/** A picture without colours. Each dot takes a bit when it is black and white, or a byte when it is grey. */
interface Dots {
  readonly width: number
  readonly height: number
  readonly rowLength: number
  readonly bytes: Buffer
}

/** With so many dots an inch, the recognition takes for a line what is at least 50 dots long and at most 10 thick. */
export const LINE_DPI = "200"
/** So what runs on for 32 dots runs along a line: four whole bytes of a row, or as many rows as these steps add up to. */
const ALONG_ROW = Buffer.alloc(4, 0xff)
const DOWN_ROWS = [1, 2, 4, 8, 16]
/** Beside a line there is a soft edge. */
const EDGE = 2
const ROWS_AT_ONCE = 128

/** As a part of the page: more than a logo and a dark heading take. */
const LARGE = 0.05

export interface BarePage {
  readonly picture: Buffer
  /** A good part is black in black and white, such as coloured cells. Nobody could read what is written there. */
  readonly hidesText: boolean
}

/**
 * A page without its lines, which are what it has in black and white and `bare` has not. Nothing when they don't run both
 * ways, as they do around cells.
 */
export async function withoutGrid(
  page: Buffer,
  bare: Buffer,
  inGrey: () => Promise<Buffer>,
): Promise<BarePage | undefined> {
  if (page.equals(bare)) return undefined
  const [lines, left] = [await dotsOf(page), await dotsOf(bare)]
  for (let at = 0; at < lines.bytes.length; at++) lines.bytes[at]! ^= left.bytes[at]!
  if (!lines.bytes.includes(ALONG_ROW) || !runningDown(lines).some((byte) => byte !== 0)) return undefined
  const hidesText = blackShareOf(left) > LARGE
  const { width, height, rowLength, bytes } = await dotsOf(await inGrey())
  // A picture that has no greys comes with a bit a dot here too.
  if (rowLength < width) return { picture: bare, hidesText }
  const paper = mostFrequent(bytes)
  for (let y = 0; y < height; y++) {
    if (y % ROWS_AT_ONCE === 0) await letOthersRun()
    for (let x = 0; x < width; x++) {
      if (!isSet(lines, x, y)) continue
      for (let v = Math.max(0, y - EDGE); v <= Math.min(height - 1, y + EDGE); v++)
        for (let u = Math.max(0, x - EDGE); u <= Math.min(width - 1, x + EDGE); u++)
          if (isSet(left, u, v)) bytes[v * width + u] = paper
    }
  }
  return { picture: Buffer.concat([Buffer.from(`P5 ${width} ${height} 255\n`), bytes]), hidesText }
}

const isSet = ({ rowLength, bytes }: Dots, x: number, y: number): boolean =>
  ((bytes[y * rowLength + (x >> 3)]! << (x & 7)) & 128) !== 0

/** The dots from which on 32 are set one below another. */
function runningDown({ rowLength, bytes }: Dots): Buffer {
  const running = Buffer.from(bytes)
  for (const step of DOWN_ROWS) {
    const end = running.length - step * rowLength
    for (let at = 0; at < end; at++) running[at]! &= running[at + step * rowLength]!
    running.fill(0, Math.max(0, end))
  }
  return running
}

/** How much of a page lies in black areas. */
function blackShareOf({ bytes, ...page }: Dots): number {
  const black = runningDown({ ...page, bytes: bytes.map((byte) => ~byte) as Buffer })
  return black.filter((byte) => byte === 0xff).length / black.length
}

function mostFrequent(bytes: Buffer): number {
  const counts = new Uint32Array(256)
  for (let at = 0; at < bytes.length; at++) counts[bytes[at]!]!++
  return counts.indexOf(Math.max(...counts))
}

/** Reads a PNG as the recognition makes them: without colours, and not interlaced. */
async function dotsOf(png: Buffer): Promise<Dots> {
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
