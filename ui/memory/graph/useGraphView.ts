import { type RefObject, useCallback, useEffect, useLayoutEffect, useRef, useState } from "react"
import { textScale } from "../../kit/textScale.ts"
import { type CanvasView, centredView, zoomedView } from "../../navigation/forktree/canvasView.ts"
import type { Positions } from "./graphLayout.ts"
import { fittedGraph, GRAPH_ZOOM } from "./graphView.ts"
import type { Point } from "./heldPlaces.ts"

const WHEEL_STEP = 1.1

/** Where the graph lies in its area. It is fitted into it until the user takes hold of it. */
export function useGraphView(area: RefObject<HTMLElement | null>) {
  const [size, setSize] = useState({ width: 0, height: 0 })
  const [view, setView] = useState<CanvasView>({ x: 0, y: 0, zoom: 1 })
  const isTaken = useRef(false)

  useLayoutEffect(() => {
    const element = area.current!
    const measure = () => setSize({ width: element.clientWidth, height: element.clientHeight })
    measure()
    const observer = new ResizeObserver(measure)
    observer.observe(element)
    return () => observer.disconnect()
  }, [area])

  /** A point of the window as a point of the area. */
  const pointIn = useCallback(
    ({ clientX, clientY }: { readonly clientX: number; readonly clientY: number }): Point => {
      const { left, top } = area.current!.getBoundingClientRect()
      return { x: (clientX - left) / textScale(), y: (clientY - top) / textScale() }
    },
    [area],
  )
  const move = useCallback((change: (view: CanvasView) => CanvasView) => {
    isTaken.current = true
    setView(change)
  }, [])

  // React listens to the wheel without the right to keep the page from scrolling.
  useEffect(() => {
    const element = area.current!
    const onWheel = (event: WheelEvent) => {
      event.preventDefault()
      const factor = event.deltaY < 0 ? WHEEL_STEP : 1 / WHEEL_STEP
      const at = pointIn(event)
      move((now) => zoomedView(now, factor, at, GRAPH_ZOOM))
    }
    element.addEventListener("wheel", onWheel, { passive: false })
    return () => element.removeEventListener("wheel", onWheel)
  }, [area, move, pointIn])

  return {
    size,
    view,
    pointIn,
    move,
    take: () => {
      isTaken.current = true
    },
    zoomGraphBy: (factor: number) =>
      move((now) => zoomedView(now, factor, { x: size.width / 2, y: size.height / 2 }, GRAPH_ZOOM)),
    /** Brings a point of the drawing into the area, if it lies outside. */
    reveal: ({ x, y }: Point) =>
      move((now) => {
        const [left, top] = [x * now.zoom + now.x, y * now.zoom + now.y]
        const isInView = left >= 0 && left <= size.width && top >= 0 && top <= size.height
        return isInView ? now : centredView(now, size, { x, y })
      }),
    fitGraphToView: useCallback(
      (positions: Positions, degrees: readonly number[], isAsked = false) => {
        const fitted = (isAsked || !isTaken.current) && fittedGraph(positions, degrees, size)
        if (fitted) setView(fitted)
      },
      [size],
    ),
  }
}
