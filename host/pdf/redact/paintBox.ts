import type { Point } from "../text/point.ts"

interface Bitmap {
  readonly width: number
  readonly height: number
  /** Red, green, blue, alpha. */
  readonly data: Uint8Array
}

export const BLACK = 0
export const WHITE = 255

/** Boxes go into the finished picture, where nothing that the page draws can move them or come to lie on them. */
export function paintBox({ width, height, data }: Bitmap, box: readonly Point[], shade: number): void {
  const corners = box.map(({ x, y }) => ({ x: x * width, y: y * height }))
  const ys = corners.map(({ y }) => y)
  for (let row = Math.max(0, Math.floor(Math.min(...ys))); row < Math.min(height, Math.max(...ys)); row++) {
    const xs = corners.flatMap((from, index) => withinRow(from, corners[(index + 1) % corners.length]!, row))
    for (let column = Math.max(0, Math.floor(Math.min(...xs))); column < Math.min(width, Math.max(...xs)); column++) {
      const at = (row * width + column) * 4
      data.fill(shade, at, at + 3)
    }
  }
}

/** The ends of the part of an edge that lies in a row of pixels. */
function withinRow(from: Point, to: Point, row: number): number[] {
  const [top, bottom] = [Math.max(row, Math.min(from.y, to.y)), Math.min(row + 1, Math.max(from.y, to.y))]
  if (top > bottom) return []
  if (from.y === to.y) return [from.x, to.x]
  return [top, bottom].map((y) => from.x + ((to.x - from.x) * (y - from.y)) / (to.y - from.y))
}
