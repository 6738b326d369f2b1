import type { CanvasView } from "../../navigation/forktree/canvasView.ts"
import type { Positions } from "./graphLayout.ts"
import type { Point } from "./heldPlaces.ts"
import { graphNodeRadius } from "./linkedNotes.ts"

/** At this one some thousands of notes are in view at once. */
const GRAPH_MIN_ZOOM = 0.1
const GRAPH_MAX_ZOOM = 2.6
export const GRAPH_ZOOM = { least: GRAPH_MIN_ZOOM, most: GRAPH_MAX_ZOOM }
/** From here on notes are drawn as chips with their names. */
export const GRAPH_CHIP_ZOOM = 0.85
/** Above this, dots have their names below them. */
export const GRAPH_LABEL_ZOOM = 0.5

const MOST_FIT_ZOOM = 1.15
const FIT_MARGIN = 70

interface Size {
  readonly width: number
  readonly height: number
}

/** All notes, centred; null while there is nothing to see or no room. */
export function fittedGraph(positions: Positions, degrees: readonly number[], area: Size): CanvasView | null {
  if (positions.length === 0 || area.width === 0 || area.height === 0) return null
  let [left, top, right, bottom] = [Number.POSITIVE_INFINITY, Number.POSITIVE_INFINITY, -Infinity, -Infinity]
  degrees.forEach((degree, place) => {
    const [x, y, radius] = [positions[place * 2]!, positions[place * 2 + 1]!, graphNodeRadius(degree)]
    left = Math.min(left, x - radius)
    right = Math.max(right, x + radius)
    top = Math.min(top, y - radius)
    bottom = Math.max(bottom, y + radius)
  })
  const share = Math.min(area.width / (right - left + 2 * FIT_MARGIN), area.height / (bottom - top + 2 * FIT_MARGIN))
  const zoom = Math.max(GRAPH_MIN_ZOOM, Math.min(MOST_FIT_ZOOM, share))
  return { zoom, x: (area.width - (left + right) * zoom) / 2, y: (area.height - (top + bottom) * zoom) / 2 }
}

/** The point of the drawing that lies at a point of the area. */
export const drawingPoint = ({ x, y, zoom }: CanvasView, at: Point): Point => ({
  x: (at.x - x) / zoom,
  y: (at.y - y) / zoom,
})
