import { setImmediate as letOthersRun } from "node:timers/promises"
import { ALONG_ROW, type Dots, greyPicture, runningDown } from "./dots.ts"

/** Whether a page in black and white has an area that is black for 32 dots each way, which is more than words take. */
export const hasDarkAreas = ({ bytes, ...page }: Dots): boolean =>
  runningDown({ ...page, bytes: bytes.map((byte) => ~byte) as Buffer }).includes(ALONG_ROW)

/** Whether most of a page in black and white has dots in it. Words leave far more of it white. */
export const isGrainy = ({ bytes }: Dots): boolean => bytes.filter((byte) => byte === 0xff).length < bytes.length / 2

/** The grain of paper differs less from its mean. */
const GRAIN = 40
/** Of so many dots one may be dust. A page number has more. */
const DUST_AMONG = 20_000

/** Whether a grainy page has nothing on it. */
export function isEmptyPaper({ bytes }: Dots): boolean {
  let sum = 0
  for (const grey of bytes) sum += grey
  const mean = sum / bytes.length
  let others = 0
  for (const grey of bytes) if (Math.abs(grey - mean) > GRAIN) others++
  return others < bytes.length / DUST_AMONG
}

/** The longer side of a page in squares. In most scans these are eight dots wide, and a row of a table is five high. */
const SQUARES = 290
const LEAST_SIDE = 8
/** In so many squares each way, what is written takes less than half. */
const AROUND = 1
const SHADES = 64
/** Else the least speck on black would look like a word. */
const LEAST_SCOPE = 128
/** By so much the dots of one ground differ in a scan. */
const NOISE = 6

/** A page with its words on white: each dot as dark as it differs from the ground around it. */
export async function wordsOnWhite(page: Dots): Promise<Buffer> {
  const { width, height, rowLength, bytes } = page
  const side = Math.max(LEAST_SIDE, Math.ceil(Math.max(width, height) / SQUARES))
  const columns = Math.ceil(width / side)
  const grounds = await groundsOf(page, side)
  const words = Buffer.alloc(width * height)
  // Where two grounds meet, a dot belongs to either.
  const before = (at: number) => Math.max(0, Math.floor(at / side - 0.5))
  const after = (at: number, count: number) => Math.min(count - 1, Math.floor(at / side + 0.5))
  const left = Uint16Array.from({ length: width }, (_, x) => before(x))
  const right = Uint16Array.from({ length: width }, (_, x) => after(x, columns))
  for (let y = 0; y < height; y++) {
    if (y % side === 0) await letOthersRun()
    const above = before(y) * columns
    const below = after(y, grounds.length / columns) * columns
    for (let x = 0; x < width; x++) {
      const grey = bytes[y * rowLength + x]!
      const upper = Math.min(contrast(grey, grounds[above + left[x]!]!), contrast(grey, grounds[above + right[x]!]!))
      const lower = Math.min(contrast(grey, grounds[below + left[x]!]!), contrast(grey, grounds[below + right[x]!]!))
      words[y * width + x] = 255 - Math.min(upper, lower)
    }
  }
  return greyPicture(width, height, words)
}

/** As a part of what is possible on such a ground: black on red has less of it than black on white, and reads as well. */
const contrast = (grey: number, ground: number): number =>
  (255 * Math.max(0, Math.abs(grey - ground) - NOISE)) / Math.max(LEAST_SCOPE, grey < ground ? ground : 255 - ground)

/** What most of each square and of those around it shows. */
async function groundsOf({ width, height, rowLength, bytes }: Dots, side: number): Promise<Uint8Array> {
  const [columns, rows] = [Math.ceil(width / side), Math.ceil(height / side)]
  const counts = new Uint32Array(columns * rows * SHADES)
  for (let y = 0; y < height; y++) {
    if (y % side === 0) await letOthersRun()
    const row = Math.floor(y / side) * columns
    for (let x = 0; x < width; x++) counts[(row + Math.floor(x / side)) * SHADES + (bytes[y * rowLength + x]! >> 2)]!++
  }
  const grounds = new Uint8Array(columns * rows)
  const around = new Uint32Array(SHADES)
  for (let row = 0; row < rows; row++) {
    await letOthersRun()
    for (let column = 0; column < columns; column++) {
      around.fill(0)
      for (let v = Math.max(0, row - AROUND); v <= Math.min(rows - 1, row + AROUND); v++)
        for (let u = Math.max(0, column - AROUND); u <= Math.min(columns - 1, column + AROUND); u++)
          for (let shade = 0; shade < SHADES; shade++) around[shade]! += counts[(v * columns + u) * SHADES + shade]!
      const half = around.reduce((sum, count) => sum + count) / 2
      let shade = 0
      for (let sum = around[0]!; sum < half; sum += around[++shade]!);
      grounds[row * columns + column] = 4 * shade + 2
    }
  }
  return grounds
}
