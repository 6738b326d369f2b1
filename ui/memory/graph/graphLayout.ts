import {
  forceCollide,
  forceLink,
  forceManyBody,
  forceSimulation,
  forceX,
  forceY,
  type SimulationNodeDatum,
} from "d3-force"
import type { HeldPlaces, Point } from "./heldPlaces.ts"
import { graphNodeRadius } from "./linkedNotes.ts"

/** The notes to lay out. */
export interface LayoutTask {
  readonly names: readonly string[]
  readonly degrees: readonly number[]
  readonly links: readonly (readonly [source: number, target: number])[]
  readonly held: HeldPlaces
  /** Nothing may be seen moving. */
  readonly isStill: boolean
}

/** Two numbers a note, in the order of the task. */
export type Positions = Float32Array<ArrayBuffer>

interface LayoutNode extends SimulationNodeDatum {
  readonly name: string
  radius: number
  degree: number
}

interface LayoutLink {
  readonly source: number | LayoutNode
  readonly target: number | LayoutNode
}

const FIRST_STEPS = 90
const STILL_STEPS = 300
/** A large graph shows itself before it has settled. */
const PATIENCE_MS = 300
const WARM = 0.3
const COOL_AFTER_MS = 900
const NEARBY = 20

/** Places notes so that linked ones lie near each other. Those that stay keep their places when others come and go. */
export class GraphLayout {
  readonly #onMove: (positions: Positions, isAtRest: boolean) => void
  readonly #links = forceLink<LayoutNode, LayoutLink>([]).distance(linkDistance)
  readonly #simulation = forceSimulation<LayoutNode, LayoutLink>([])
    .force("link", this.#links)
    .force("charge", forceManyBody<LayoutNode>().strength(-300).distanceMax(560))
    .force(
      "collide",
      forceCollide<LayoutNode>(({ radius }) => radius + 48),
    )
    .force("x", forceX<LayoutNode>(0).strength(0.03))
    .force("y", forceY<LayoutNode>(0).strength(0.045))
    .stop()
  #nodes = new Map<string, LayoutNode>()
  readonly #departed = new Map<string, Point>()
  #isStill = false
  #timer: ReturnType<typeof setTimeout> | undefined

  constructor(onMove: (positions: Positions, isAtRest: boolean) => void) {
    this.#onMove = onMove
    this.#simulation.on("tick", () => this.#tell(false)).on("end", () => this.#tell(true))
  }

  show({ names, degrees, links, held, isStill }: LayoutTask): void {
    const before = this.#nodes
    this.#isStill = isStill
    this.#nodes = new Map(names.map((name) => [name, before.get(name) ?? { name, radius: 0, degree: 0 }]))
    const nodes = [...this.#nodes.values()]
    nodes.forEach((node, place) => {
      node.degree = degrees[place]!
      node.radius = graphNodeRadius(node.degree)
      const point = held.get(node.name) ?? (before.has(node.name) ? undefined : this.#departed.get(node.name))
      if (point) Object.assign(node, point)
      if (held.has(node.name)) hold(node, point!)
    })
    for (const [source, target] of links) {
      placeBeside(nodes[source]!, nodes[target]!, before)
      placeBeside(nodes[target]!, nodes[source]!, before)
    }
    for (const [name, { x = 0, y = 0 }] of before) if (!this.#nodes.has(name)) this.#departed.set(name, { x, y })

    this.#links.links([])
    this.#simulation.nodes(nodes)
    this.#links.links(links.map(([source, target]) => ({ source, target })))
    if (isStill) this.#settle(before.size === 0 ? 1 : WARM)
    else {
      if (before.size === 0) this.#advance(FIRST_STEPS)
      this.#tell(false)
      this.#simulation.alpha(WARM).restart()
    }
  }

  /** Holds a note at a place, and lets the others make room for it. */
  move(name: string, point: Point): void {
    const node = this.#nodes.get(name)
    if (!node) return
    hold(node, point)
    if (!this.#isStill) this.#simulation.alphaTarget(WARM).restart()
  }

  drop(): void {
    this.#simulation.alphaTarget(0)
  }

  /** Lets notes float again. */
  release(names: readonly string[]): void {
    for (const name of names) {
      const node = this.#nodes.get(name)
      if (node) Object.assign(node, { fx: null, fy: null })
    }
    this.#simulation.alphaTarget(WARM).restart()
    clearTimeout(this.#timer)
    this.#timer = setTimeout(() => this.#simulation.alphaTarget(0), COOL_AFTER_MS)
  }

  /** Answers how many steps are left when it has taken too long. */
  #advance(steps: number): number {
    const end = performance.now() + PATIENCE_MS
    let left = steps
    for (; left > 0 && performance.now() < end; left--) this.#simulation.tick()
    return left
  }

  /** Shows where the notes come to rest, and not the way there. */
  #settle(heat: number): void {
    clearTimeout(this.#timer)
    this.#simulation.stop().alpha(heat)
    const next = (steps: number) => {
      const left = this.#advance(steps)
      if (left === 0 || steps === STILL_STEPS) this.#tell(left === 0)
      if (left > 0) this.#timer = setTimeout(() => next(left), 0)
    }
    next(STILL_STEPS)
  }

  #tell(isAtRest: boolean): void {
    const positions = new Float32Array(this.#nodes.size * 2)
    let place = 0
    for (const { x = 0, y = 0 } of this.#nodes.values()) {
      positions[place++] = x
      positions[place++] = y
    }
    this.#onMove(positions, isAtRest)
  }
}

function linkDistance({ source, target }: LayoutLink): number {
  // The simulation has put the nodes themselves into its links by then.
  const degree = Math.min((source as LayoutNode).degree, (target as LayoutNode).degree)
  return Math.max(115, 150 - 6 * Math.min(6, degree))
}

function hold(node: LayoutNode, { x, y }: Point): void {
  Object.assign(node, { x, y, fx: x, fy: y })
}

/** A new note appears where the first note that it is linked to was already. */
function placeBeside(node: LayoutNode, other: LayoutNode, before: ReadonlyMap<string, LayoutNode>): void {
  if (node.x !== undefined || !before.has(other.name)) return
  const nearby = () => (Math.random() * 2 - 1) * NEARBY
  Object.assign(node, { x: (other.x ?? 0) + nearby(), y: (other.y ?? 0) + nearby() })
}
