export interface Point {
  readonly x: number
  readonly y: number
}

/** Around the page's corner, counter-clockwise. */
export function turn({ x, y }: Point, angle: number): Point {
  if (angle === 0) return { x, y }
  const [cos, sin] = [Math.cos(angle), Math.sin(angle)]
  return { x: x * cos - y * sin, y: x * sin + y * cos }
}
