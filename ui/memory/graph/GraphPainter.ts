import { memoryKindInfo } from "../../../common/notes/noteKinds.ts"
import type { CanvasView } from "../../navigation/forktree/canvasView.ts"
import type { Positions } from "./graphLayout.ts"
import { GRAPH_CHIP_ZOOM } from "./graphView.ts"
import type { Point } from "./heldPlaces.ts"
import { graphNodeRadius, type LinkedNotes, linkNotes } from "./linkedNotes.ts"

/** What the user has picked out. */
export interface GraphFocus {
  readonly hovered: string | null
  readonly selected: string | null
  readonly dimmed: ReadonlySet<string>
  /** Nothing fades. */
  readonly isStill: boolean
}

const DIM = 0.12
/** Levels of opacity: links of one level are drawn in one stroke. */
const LEVELS = 8
const FADE_MS = 220
const MOST_FRAME_MS = 34
const DOT_PX = 96

/**
 * Draws the links and the dots, and moves the elements that carry the names along. Thousands of notes are moved many times
 * a second, so nothing here goes through React.
 */
export class GraphPainter {
  #canvas: HTMLCanvasElement | null = null
  readonly #elements = new Map<string, HTMLElement>()
  readonly #dots = new Map<string, HTMLCanvasElement>()
  #graph = linkNotes([], [])
  #positions: Positions = new Float32Array()
  #view: CanvasView = { x: 0, y: 0, zoom: 1 }
  #focus: GraphFocus = { hovered: null, selected: null, dimmed: new Set(), isStill: false }
  /** How much of each note shows now, on the way to what the focus asks for. */
  #opacities = new Float32Array()
  #dotOpacity = 1
  #frame = 0
  #lastFrameAt = 0

  /** Null when the canvas is gone. */
  setCanvas(canvas: HTMLCanvasElement | null): void {
    this.#canvas = canvas
    cancelAnimationFrame(this.#frame)
    this.#frame = 0
    if (canvas) this.paintSoon()
  }

  setGraph(graph: LinkedNotes, positions: Positions): void {
    const before = this.#graph
    const opacities = this.#opacities
    this.#opacities = Float32Array.from(graph.notes, ({ name }) => opacities[before.placeOf.get(name) ?? -1] ?? 1)
    this.#graph = graph
    this.#positions = positions
    this.paintSoon()
  }

  /** Something about the notes has changed, but not which notes and links there are. */
  refresh(graph: LinkedNotes): void {
    if (graph.signature !== this.#graph.signature) return
    this.#graph = graph
    this.paintSoon()
  }

  movePoint(name: string, { x, y }: Point): void {
    const place = this.#graph.placeOf.get(name)
    if (place !== undefined) this.#positions.set([x, y], place * 2)
    this.paintSoon()
  }

  setView(view: CanvasView): void {
    this.#view = view
    this.paintSoon()
  }

  setFocus(focus: GraphFocus): void {
    this.#focus = focus
    this.paintSoon()
  }

  get view(): CanvasView {
    return this.#view
  }

  get positions(): Positions {
    return this.#positions
  }

  positionOf(name: string): Point | undefined {
    const place = this.#graph.placeOf.get(name)
    const [x, y] = place === undefined ? [] : this.#positions.subarray(place * 2, place * 2 + 2)
    return x === undefined || y === undefined ? undefined : { x, y }
  }

  /** The note whose dot is at this point of the drawing. */
  noteAt({ x, y }: Point): string | null {
    const { notes, degrees } = this.#graph
    for (let place = notes.length - 1; place >= 0; place--) {
      const [dx, dy] = [this.#positions[place * 2]! - x, this.#positions[place * 2 + 1]! - y]
      const reach = graphNodeRadius(degrees[place]!) + 2
      if (dx * dx + dy * dy <= reach * reach) return notes[place]!.name
    }
    return null
  }

  /** The element takes its place at once. */
  register(name: string, element: HTMLElement | null): void {
    if (!element) return void this.#elements.delete(name)
    this.#elements.set(name, element)
    this.#placeElement(name, element)
  }

  paintSoon(): void {
    this.#frame ||= requestAnimationFrame((now) => {
      this.#frame = 0
      this.#paint(now)
    })
  }

  #placeElement(name: string, element: HTMLElement): void {
    const { x, y } = this.positionOf(name) ?? { x: 0, y: 0 }
    element.style.transform = `translate(${x}px, ${y}px)`
  }

  #paint(now: number): void {
    const isFading = this.#fade(now)
    for (const [name, element] of this.#elements) this.#placeElement(name, element)
    const canvas = this.#canvas
    const context = canvas?.getContext("2d")
    if (!canvas || !context) return
    const { clientWidth: width, clientHeight: height } = canvas
    const ratio = (canvas.getBoundingClientRect().width / (width || 1)) * devicePixelRatio
    const [pixelWidth, pixelHeight] = [Math.round(width * ratio), Math.round(height * ratio)]
    if (canvas.width !== pixelWidth) canvas.width = pixelWidth
    if (canvas.height !== pixelHeight) canvas.height = pixelHeight
    const { x, y, zoom } = this.#view
    context.resetTransform()
    context.clearRect(0, 0, pixelWidth, pixelHeight)
    context.setTransform(zoom * ratio, 0, 0, zoom * ratio, x * ratio, y * ratio)
    this.#paintLinks(context)
    if (this.#dotOpacity > 0) this.#paintDots(context)
    if (isFading) this.paintSoon()
  }

  /** Answers whether there is more to come. */
  #fade(now: number): boolean {
    // The first frame of a change does not count the time since the last one.
    const step = this.#focus.isStill ? 1 : Math.min(now - this.#lastFrameAt, MOST_FRAME_MS) / FADE_MS
    this.#lastFrameAt = now
    let isFading = false
    const towards = (value: number, goal: number) => {
      if (Math.abs(goal - value) <= step) return goal
      isFading = true
      return value + Math.sign(goal - value) * step
    }
    this.#dotOpacity = towards(this.#dotOpacity, this.#view.zoom < GRAPH_CHIP_ZOOM ? 1 : 0)
    this.#graph.notes.forEach(({ name }, place) => {
      this.#opacities[place] = towards(this.#opacities[place]!, this.#focus.dimmed.has(name) ? DIM : 1)
    })
    return isFading
  }

  #paintLinks(context: CanvasRenderingContext2D): void {
    const { lines, placeOf } = this.#graph
    const style = getComputedStyle(context.canvas)
    const hovered = placeOf.get(this.#focus.hovered ?? "") ?? -1
    const levels = Uint8Array.from(lines, ([from, to]) =>
      Math.round(Math.min(this.#opacities[from]!, this.#opacities[to]!) * LEVELS),
    )
    const stroke = (color: string, width: number, opacity: number, isDrawn: (place: number) => boolean) => {
      context.beginPath()
      lines.forEach(([from, to], place) => {
        if (!isDrawn(place)) return
        context.moveTo(this.#positions[from * 2]!, this.#positions[from * 2 + 1]!)
        context.lineTo(this.#positions[to * 2]!, this.#positions[to * 2 + 1]!)
      })
      context.globalAlpha = opacity
      context.strokeStyle = color
      context.lineWidth = width / this.#view.zoom
      context.stroke()
    }
    const isNear = (place: number) => lines[place]!.includes(hovered)
    for (const level of new Set(levels)) {
      stroke(style.borderColor, 1, level / LEVELS, (place) => levels[place] === level && !isNear(place))
    }
    if (hovered >= 0) stroke(style.color, 1.8, 1, isNear)
  }

  #paintDots(context: CanvasRenderingContext2D): void {
    const { notes, degrees, placeOf } = this.#graph
    notes.forEach(({ type }, place) => {
      const radius = graphNodeRadius(degrees[place]!)
      // The glow reaches as far again as the dot.
      const size = radius * 4
      context.globalAlpha = this.#opacities[place]! * this.#dotOpacity
      const [x, y] = [this.#positions[place * 2]!, this.#positions[place * 2 + 1]!]
      context.drawImage(this.#dotOf(type), x - size / 2, y - size / 2, size, size)
    })
    const selected = placeOf.get(this.#focus.selected ?? "")
    if (selected === undefined) return
    context.globalAlpha = this.#dotOpacity
    context.strokeStyle = getComputedStyle(context.canvas).color
    context.lineWidth = 2 / this.#view.zoom
    context.beginPath()
    const reach = graphNodeRadius(degrees[selected]!) + 4 / this.#view.zoom
    context.arc(this.#positions[selected * 2]!, this.#positions[selected * 2 + 1]!, reach, 0, 2 * Math.PI)
    context.stroke()
  }

  /** A dot with its glow, drawn once for each kind. */
  #dotOf(type: string): HTMLCanvasElement {
    const known = this.#dots.get(type)
    if (known) return known
    const dot = document.createElement("canvas")
    dot.width = dot.height = DOT_PX
    const context = dot.getContext("2d")!
    const { color } = memoryKindInfo(type)
    const middle = DOT_PX / 2
    const glow = context.createRadialGradient(middle, middle, middle / 2, middle, middle, middle)
    glow.addColorStop(0, `${color}55`)
    glow.addColorStop(1, `${color}00`)
    context.fillStyle = glow
    context.fillRect(0, 0, DOT_PX, DOT_PX)
    context.fillStyle = color
    context.beginPath()
    context.arc(middle, middle, middle / 2, 0, 2 * Math.PI)
    context.fill()
    this.#dots.set(type, dot)
    return dot
  }
}
