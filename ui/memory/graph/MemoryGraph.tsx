import { type PointerEvent, useCallback, useEffect, useLayoutEffect, useMemo, useRef, useState } from "react"
import { cx } from "../../kit/index.ts"
import { GraphNoteButton } from "./GraphNoteButton.tsx"
import { GraphPainter } from "./GraphPainter.ts"
import { GraphTools } from "./GraphTools.tsx"
import { drawingPoint, GRAPH_CHIP_ZOOM, GRAPH_LABEL_ZOOM } from "./graphView.ts"
import type { Point } from "./heldPlaces.ts"
import { dimmedNotes, findNotes, type GraphEdge, type GraphNote, graphNodeRadius, linkNotes } from "./linkedNotes.ts"
import { useGraphLayout } from "./useGraphLayout.ts"
import { useGraphView } from "./useGraphView.ts"
import { useNotesInView } from "./useNotesInView.ts"

interface MemoryGraphProps {
  notes: readonly GraphNote[]
  edges: readonly GraphEdge[]
  selected: string | null
  /** Null: the ground between the notes was pressed. */
  onSelect: (name: string | null) => void
  searchText: string
  reduceMotion: boolean
}

const GRID_PX = 28
const DRAG_AFTER_PX = 3

/** The notes and their links, which the user pushes around, zooms and puts in order. */
export function MemoryGraph({ notes, edges, selected, onSelect, searchText, reduceMotion }: MemoryGraphProps) {
  const area = useRef<HTMLDivElement>(null)
  const [painter] = useState(() => new GraphPainter())
  const [hovered, setHovered] = useState<string | null>(null)
  const graph = useMemo(() => linkNotes(notes, edges), [notes, edges])
  const found = useMemo(() => findNotes(graph.notes, searchText), [graph, searchText])
  const dimmed = useMemo(() => dimmedNotes(graph, found, hovered), [graph, found, hovered])
  const { view, size, pointIn, move, take, reveal, zoomGraphBy, fitGraphToView } = useGraphView(area)

  const layout = useGraphLayout(painter, graph, reduceMotion, (positions) => {
    fitGraphToView(positions, graph.degrees)
    lookAgain()
  })
  const { inView, lookAgain } = useNotesInView(painter, graph, view, size, found, hovered)

  useLayoutEffect(() => painter.refresh(graph), [painter, graph])
  // biome-ignore lint/correctness/useExhaustiveDependencies: in an area of another size the old picture is squeezed
  useLayoutEffect(() => painter.setView(view), [painter, view, size])
  useLayoutEffect(
    () => painter.setFocus({ hovered, selected, dimmed, isStill: reduceMotion }),
    [painter, hovered, selected, dimmed, reduceMotion],
  )
  // biome-ignore lint/correctness/useExhaustiveDependencies: `fitGraphToView` changes with the size of the area
  useEffect(() => fitGraphToView(painter.positions, graph.degrees), [fitGraphToView])

  const attachCanvas = useCallback((canvas: HTMLCanvasElement | null) => painter.setCanvas(canvas), [painter])
  const open = useCallback((name: string) => onSelect(name), [onSelect])
  /** A double-click is reported on the graph, which holds the pointer, and not on the note. */
  const pressed = useRef<string | null>(null)
  const noteAt = (event: PointerEvent): string | null => {
    const element = event.target instanceof Element ? event.target.closest<HTMLElement>("[data-note]") : null
    if (element) return element.dataset.note ?? null
    return view.zoom < GRAPH_CHIP_ZOOM ? (painter.noteAt(drawingPoint(view, pointIn(event))) ?? null) : null
  }

  const press = (event: PointerEvent<HTMLDivElement>) => {
    if (event.button !== 0) return
    take()
    const { currentTarget, pointerId, clientX, clientY } = event
    const name = noteAt(event)
    pressed.current = name
    const start = name === null ? undefined : painter.positionOf(name)
    /** The point of the drawing that stays under the pointer, also while one zooms. */
    const grip = drawingPoint(view, pointIn(event))
    let place: Point | null = null
    const follow = (moved: globalThis.PointerEvent) => {
      if (!place && Math.hypot(moved.clientX - clientX, moved.clientY - clientY) <= DRAG_AFTER_PX) return
      currentTarget.classList.add("pushed")
      const at = pointIn(moved)
      const now = drawingPoint(painter.view, at)
      place = start ? { x: start.x + now.x - grip.x, y: start.y + now.y - grip.y } : now
      if (name === null) move(({ zoom }) => ({ zoom, x: at.x - grip.x * zoom, y: at.y - grip.y * zoom }))
      else layout.move(name, place)
    }
    const end = () => {
      currentTarget.classList.remove("pushed")
      currentTarget.removeEventListener("pointermove", follow)
      if (!place) onSelect(name)
      else if (name !== null) layout.drop(name, place)
    }
    currentTarget.setPointerCapture(pointerId)
    currentTarget.addEventListener("pointermove", follow)
    currentTarget.addEventListener("lostpointercapture", end, { once: true })
  }

  const level = view.zoom >= GRAPH_CHIP_ZOOM ? "chips" : view.zoom > GRAPH_LABEL_ZOOM ? "labels" : "dots"
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the notes in it are buttons
    <div
      ref={area}
      className={cx("graph", { pointing: hovered !== null })}
      style={{
        backgroundSize: `${GRID_PX * view.zoom}px ${GRID_PX * view.zoom}px`,
        backgroundPosition: `${view.x}px ${view.y}px`,
      }}
      onPointerDown={press}
      onPointerMove={(event) => event.buttons === 0 && setHovered(noteAt(event))}
      onPointerLeave={() => setHovered(null)}
      onFocus={({ target }) => {
        const place = target.matches(":focus-visible") && painter.positionOf(target.dataset.note ?? "")
        if (place) reveal(place)
      }}
      onDoubleClick={() => {
        const name = pressed.current
        if (name !== null && layout.held.has(name)) layout.release([name])
      }}
    >
      <canvas ref={attachCanvas} />
      <div
        className="graph-world"
        data-level={level}
        style={{ "--zoom": view.zoom, transform: `translate(${view.x}px, ${view.y}px) scale(${view.zoom})` } as never}
      >
        {inView.map((place) => {
          const note = graph.notes[place]!
          return (
            <GraphNoteButton
              key={note.name}
              note={note}
              radius={graphNodeRadius(graph.degrees[place]!)}
              isSelected={note.name === selected}
              isDimmed={dimmed.has(note.name)}
              painter={painter}
              onOpen={open}
            />
          )
        })}
      </div>
      {notes.length === 0 && <p className="graph-empty">No notes match the current filters</p>}
      <GraphTools
        foundCount={found?.size}
        zoom={view.zoom}
        heldCount={layout.held.size}
        onZoom={zoomGraphBy}
        onFit={() => fitGraphToView(painter.positions, graph.degrees, true)}
        onReleaseAll={() => layout.release([...layout.held.keys()])}
      />
    </div>
  )
}
