import type { KeyboardEvent, PointerEvent } from "react"
import { textScale } from "./textScale.ts"

interface PanelEdgeProps {
  /** Of the panel at the right of the edge. */
  width: number
  /** Holds a width to what is possible. */
  hold: (width: number) => number
  /** The width while the edge is dragged, and null when it is let go. `wished` is not held to anything. */
  onDrag: (width: number | null, wished: number) => void
  /** The width that the user has chosen. */
  onChange: (width: number, wished: number) => void
  title?: string
}

const KEY_STEP_PX = 24

/** The left edge of a panel, by which it is made wider. */
export function PanelEdge({ width, hold, onDrag, onChange, title = "Drag to resize" }: PanelEdgeProps) {
  const begin = ({ currentTarget, pointerId, clientX }: PointerEvent<HTMLElement>) => {
    currentTarget.setPointerCapture(pointerId)
    let wished = width
    onDrag(width, wished)
    const move = (event: globalThis.PointerEvent) => {
      wished = width + (clientX - event.clientX) / textScale()
      onDrag(hold(wished), wished)
    }
    const end = () => {
      currentTarget.removeEventListener("pointermove", move)
      if (wished !== width) onChange(hold(wished), wished)
      onDrag(null, wished)
    }
    currentTarget.addEventListener("pointermove", move)
    currentTarget.addEventListener("lostpointercapture", end, { once: true })
  }
  const nudge = (event: KeyboardEvent) => {
    const step = { ArrowLeft: KEY_STEP_PX, ArrowRight: -KEY_STEP_PX }[event.key]
    if (!step) return
    event.preventDefault()
    const next = hold(width + step)
    onChange(next, next)
  }
  return (
    // biome-ignore lint/a11y/useSemanticElements: a rule cannot be moved
    <div
      role="separator"
      aria-orientation="vertical"
      aria-label="Width of the panel"
      title={title}
      aria-valuenow={width}
      tabIndex={0}
      className="panel-edge"
      onPointerDown={begin}
      onKeyDown={nudge}
    />
  )
}
