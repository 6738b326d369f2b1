import { setImmediate as letOthersRun } from "node:timers/promises"
import { ALONG_ROW, dotsOf, greyPicture, isSet, ROWS_AT_ONCE, runningDown } from "./dots.ts"

/** With so many dots an inch, the recognition takes for a line what is at least 50 dots long and at most 10 thick. */
export const LINE_DPI = "200"
/** Beside a line there is a soft edge. */
const EDGE = 2

/**
 * A page without its lines, which are what it has in black and white and `bare` has not. Nothing when they don't run both
 * ways, as they do around cells.
 */
export async function withoutGrid(
  page: Buffer,
  bare: Buffer,
  inGrey: () => Promise<Buffer>,
): Promise<Buffer | undefined> {
  if (page.equals(bare)) return undefined
  const [lines, left] = [await dotsOf(page), await dotsOf(bare)]
  for (let at = 0; at < lines.bytes.length; at++) lines.bytes[at]! ^= left.bytes[at]!
  if (!lines.bytes.includes(ALONG_ROW) || !runningDown(lines).some((byte) => byte !== 0)) return undefined
  const { width, height, rowLength, bytes } = await dotsOf(await inGrey())
  // A picture that has no greys comes with a bit a dot here too.
  if (rowLength < width) return bare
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
  return greyPicture(width, height, bytes)
}

function mostFrequent(bytes: Buffer): number {
  const counts = new Uint32Array(256)
  for (let at = 0; at < bytes.length; at++) counts[bytes[at]!]!++
  return counts.indexOf(Math.max(...counts))
}
