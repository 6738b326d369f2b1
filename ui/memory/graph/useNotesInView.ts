import { useCallback, useMemo, useState } from "react"
import type { CanvasView } from "../../navigation/forktree/canvasView.ts"
import type { GraphPainter } from "./GraphPainter.ts"
import { drawingPoint, GRAPH_LABEL_ZOOM } from "./graphView.ts"
import type { LinkedNotes } from "./linkedNotes.ts"

/** So many elements cost nothing that one would notice. */
const MOST_NOTES = 400
/** The view counts in steps of this, so that it is not looked through anew for each pixel. */
const STEP_PX = 200

/**
 * The notes, by their places, that get an element of their own: all of a small graph, else those that one can read and
 * those that one asks for, by a search or with the pointer.
 */
export function useNotesInView(
  painter: GraphPainter,
  graph: LinkedNotes,
  view: CanvasView,
  size: { readonly width: number; readonly height: number },
  found: ReadonlySet<string> | null,
  hovered: string | null,
): { readonly inView: readonly number[]; lookAgain(): void } {
  const [looks, setLooks] = useState(0)
  const isSmall = graph.notes.length <= MOST_NOTES
  const corner = drawingPoint(view, { x: 0, y: 0 })
  const opposite = drawingPoint(view, { x: size.width, y: size.height })
  const left = Math.floor(corner.x / STEP_PX) * STEP_PX
  const top = Math.floor(corner.y / STEP_PX) * STEP_PX
  const right = Math.ceil(opposite.x / STEP_PX) * STEP_PX
  const bottom = Math.ceil(opposite.y / STEP_PX) * STEP_PX
  const isReadable = view.zoom > GRAPH_LABEL_ZOOM
  // biome-ignore lint/correctness/useExhaustiveDependencies: `looks` stands for the positions
  const inView = useMemo(() => {
    const places = graph.notes.map((_, place) => place)
    if (isSmall) return places
    const positions = painter.positions
    if (!isReadable || !positions) return []
    const isWithin = (place: number) => {
      const [x, y] = [positions[place * 2]!, positions[place * 2 + 1]!]
      return x >= left && x <= right && y >= top && y <= bottom
    }
    // A graph that is still finding its places is crowded.
    return places.filter(isWithin).slice(0, MOST_NOTES)
  }, [painter, graph, isSmall, isReadable, left, top, right, bottom, looks])
  const wanted = useMemo(() => {
    if (isSmall) return inView
    const names = [...(found ?? [])].slice(0, MOST_NOTES)
    const places = [...names, ...(hovered === null ? [] : [hovered])].flatMap((name) => graph.placeOf.get(name) ?? [])
    return [...new Set([...inView, ...places])].sort((a, b) => a - b)
  }, [inView, isSmall, graph, found, hovered])
  return { inView: wanted, lookAgain: useCallback(() => setLooks((count) => count + 1), []) }
}
