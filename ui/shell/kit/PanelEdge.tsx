import type { KeyboardEvent, PointerEvent } from "react"

interface PanelEdgeProps {
  /** Of the panel at the right of the edge. */
  width: number
  /** Holds a width to what is possible. */
  hold: (width: number) => number
  /** The width while the edge is dragged, and null when it is let go. */
  onDrag: (width: number | null) => void
  /** The width that the user has chosen. */
  onChange: (width: number) => void
}

const KEY_STEP_PX = 24

/** The left edge of a panel, by which it is made wider. */
export function PanelEdge({ width, hold, onDrag, onChange }: PanelEdgeProps) {
  const begin = ({ currentTarget, pointerId, clientX }: PointerEvent<HTMLElement>) => {
    currentTarget.setPointerCapture(pointerId)
    let latest = width
    const move = (event: globalThis.PointerEvent) => {
      latest = hold(width + clientX - event.clientX)
      onDrag(latest)
    }
    const end = () => {
      currentTarget.removeEventListener("pointermove", move)
      onChange(latest)
      onDrag(null)
    }
    currentTarget.addEventListener("pointermove", move)
    currentTarget.addEventListener("lostpointercapture", end, { once: true })
  }
  const nudge = (event: KeyboardEvent) => {
    const step = { ArrowLeft: KEY_STEP_PX, ArrowRight: -KEY_STEP_PX }[event.key]
    if (!step) return
    event.preventDefault()
    onChange(hold(width + step))
  }
  return (
    // biome-ignore lint/a11y/useSemanticElements: a rule cannot be moved
    <div
      role="separator"
      aria-orientation="vertical"
      aria-label="Width of the panel"
      title="Drag to resize"
      aria-valuenow={width}
      tabIndex={0}
      className="panel-edge"
      onPointerDown={begin}
      onKeyDown={nudge}
    />
  )
}
