import { useCallback, useLayoutEffect, useRef, useState } from "react"
import type { GraphPainter } from "./GraphPainter.ts"
import type { Positions } from "./graphLayout.ts"
import { type HeldPlaces, keepHeldPlaces, type Point, readHeldPlaces } from "./heldPlaces.ts"
import type { LayoutNews, LayoutRequest } from "./layoutWorker.ts"
import type { LinkedNotes } from "./linkedNotes.ts"

interface Layout {
  readonly held: HeldPlaces
  /** The note follows the pointer. */
  move(name: string, point: Point): void
  /** Keeps the note where it was moved to. */
  drop(name: string, point: Point): void
  /** Lets notes float that were put somewhere by hand. */
  release(names: readonly string[]): void
}

/**
 * Lays the notes out in a thread of its own and hands the painter their positions. `onMoved` hears of the first positions
 * and of each time that they come to rest.
 */
export function useGraphLayout(
  painter: GraphPainter,
  graph: LinkedNotes,
  isStill: boolean,
  onMoved: (positions: Positions) => void,
): Layout {
  const worker = useRef<Worker>(null)
  const [held, setHeld] = useState(readHeldPlaces)
  const dragged = useRef<{ readonly name: string; readonly point: Point }>(null)
  const task = useRef(0)
  const latest = useRef({ graph, held, onMoved })
  latest.current = { graph, held, onMoved }
  const ask = useCallback((request: LayoutRequest) => worker.current?.postMessage(request), [])

  useLayoutEffect(() => {
    const thread = new Worker(new URL("./layoutWorker.ts", import.meta.url), { type: "module" })
    let shownTask = 0
    thread.onmessage = ({ data }: MessageEvent<LayoutNews>) => {
      if (data.task !== task.current) return
      const { graph: shown, onMoved: tell } = latest.current
      const { name, point } = dragged.current ?? {}
      const place = shown.placeOf.get(name ?? "")
      // The layout is always a moment behind the pointer.
      if (place !== undefined && point) data.positions.set([point.x, point.y], place * 2)
      painter.setGraph(shown, data.positions)
      if (data.isAtRest || data.task !== shownTask) tell(data.positions)
      shownTask = data.task
    }
    worker.current = thread
    return () => {
      thread.terminate()
      worker.current = null
      task.current = 0
    }
  }, [painter])

  // Only a note or a link that comes or goes moves the others.
  // biome-ignore lint/correctness/useExhaustiveDependencies: the signature stands for the notes and links
  useLayoutEffect(() => {
    const { notes, degrees, links } = latest.current.graph
    task.current += 1
    const names = notes.map(({ name }) => name)
    ask({ kind: "show", task: { names, degrees, links, held: latest.current.held, isStill } })
  }, [graph.signature, isStill, ask])

  const keep = (places: HeldPlaces) => {
    setHeld(places)
    keepHeldPlaces(places)
  }
  return {
    held,
    move(name, point) {
      dragged.current = { name, point }
      painter.movePoint(name, point)
      ask({ kind: "move", name, point })
    },
    drop(name, point) {
      dragged.current = null
      keep(new Map([...held, [name, point]]))
      ask({ kind: "drop" })
    },
    release(names) {
      keep(new Map([...held].filter(([name]) => !names.includes(name))))
      ask({ kind: "release", names })
    },
  }
}
