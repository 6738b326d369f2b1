/** How the drawing lies in its box: a point of it is shown at `point * zoom + offset`. */
export interface CanvasView {
  readonly x: number
  readonly y: number
  readonly zoom: number
}

interface Size {
  readonly width: number
  readonly height: number
}

const ZOOM = { least: 0.3, most: 2.4 }
const MAX_FIT_ZOOM = 1.3
const FIT_SHARE = 0.9

const within = (value: number, least: number, most: number) => Math.max(least, Math.min(most, value))

/** The whole drawing, centred; a small one is not blown up. */
export function fittedView(box: Size, drawing: Size): CanvasView {
  const share = Math.min(box.width / drawing.width, box.height / drawing.height)
  const zoom = within(share * FIT_SHARE, ZOOM.least, MAX_FIT_ZOOM)
  return { zoom, x: (box.width - drawing.width * zoom) / 2, y: (box.height - drawing.height * zoom) / 2 }
}

/** Larger or smaller by a factor, while the point of the box stays where it is. */
export function zoomedView(
  { x, y, zoom }: CanvasView,
  factor: number,
  at: { readonly x: number; readonly y: number },
  { least, most } = ZOOM,
): CanvasView {
  const next = within(zoom * factor, least, most)
  const share = next / zoom
  return { zoom: next, x: at.x - (at.x - x) * share, y: at.y - (at.y - y) * share }
}

/** The same size, with a point of the drawing in the middle of the box. */
export function centredView({ zoom }: CanvasView, box: Size, at: { x: number; y: number }): CanvasView {
  return { zoom, x: box.width / 2 - at.x * zoom, y: box.height / 2 - at.y * zoom }
}
