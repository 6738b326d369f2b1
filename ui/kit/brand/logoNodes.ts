interface LogoNode {
  readonly x: number
  readonly y: number
  readonly radius: number
  readonly tone: "grad" | "mid" | "bright"
  /** Negative, so that the nodes start at different points of the pulse. */
  readonly delaySeconds: number
}

/** The ring of nodes, in the mark's own units around the centre 16, 16. */
export const LOGO_NODES: readonly LogoNode[] = [
  { x: 16, y: 7.2, radius: 2.6, tone: "grad", delaySeconds: 0 },
  { x: 22.88, y: 10.51, radius: 1.5, tone: "mid", delaySeconds: -1.35 },
  { x: 24.58, y: 17.96, radius: 2, tone: "bright", delaySeconds: -0.5 },
  { x: 19.82, y: 23.93, radius: 1.4, tone: "mid", delaySeconds: -1.8 },
  { x: 12.18, y: 23.93, radius: 2.2, tone: "grad", delaySeconds: -0.85 },
  { x: 7.42, y: 17.96, radius: 1.5, tone: "mid", delaySeconds: -0.25 },
  { x: 9.12, y: 10.51, radius: 1.9, tone: "bright", delaySeconds: -1.1 },
]

export const LOGO_VIEW_BOX = "3.5 3.5 25 25"
export const LOGO_OUTLINE = LOGO_NODES.map(({ x, y }) => `${x},${y}`).join(" ")

const PULSE_DISTANCE = 2.4

/** How far a node moves towards the centre when it pulses. */
export function pulseOffset({ x, y }: LogoNode): { dx: string; dy: string } {
  const [toX, toY] = [16 - x, 16 - y]
  const length = Math.hypot(toX, toY)
  const pixels = (part: number) => `${Number(((part / length) * PULSE_DISTANCE).toFixed(2))}px`
  return { dx: pixels(toX), dy: pixels(toY) }
}
