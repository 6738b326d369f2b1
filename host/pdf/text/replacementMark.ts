import type { Point } from "./point.ts"

/**
 * New words of a page, which are drawn over the old ones: those stay in the file. So that nobody takes them for text of the
 * page, the new ones are marked with the place that they have taken.
 */
export interface ReplacedPlace extends Point {
  /** The first character of the line that they stand for, and the one behind the last. */
  readonly from: number
  readonly to: number
  /** Along the baseline, from the place on. */
  readonly width: number
  readonly size: number
  readonly angle: number
}

const NAME = "ReplacedText"

/** A name for marked content. */
export const markOf = ({ from, to, width, size, angle, x, y }: ReplacedPlace): string =>
  [NAME, from, to, ...[width, size, angle, x, y].map((value) => value.toFixed(4))].join("_")

export function placeInMark(mark: string): ReplacedPlace | undefined {
  const [name, ...numbers] = mark.split("_")
  if (name !== NAME || numbers.length !== 7) return undefined
  const [from, to, width, size, angle, x, y] = numbers.map(Number) as [number, number, number, ...number[]]
  return { from, to, width, size: size!, angle: angle!, x: x!, y: y! }
}
