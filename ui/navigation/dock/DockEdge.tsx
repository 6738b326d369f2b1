import type { KeyboardEvent, PointerEvent } from "react"
import { textScale } from "../../shell/kit/textScale.ts"
import { useAppStore } from "../../state/store.ts"
import { clampAssistantWidth } from "./assistantWidth.ts"

export interface DockDrag {
  readonly width: number
  /** The edge is so far left that the dock takes the whole window when it is let go. */
  readonly meansFullscreen: boolean
}

interface DockEdgeProps {
  width: number
  drag: DockDrag | null
  onDrag: (drag: DockDrag | null) => void
}

const FULLSCREEN_SHARE = 0.82
const KEY_STEP_PX = 24

/** The left edge of the dock, which makes it wider. */
export function DockEdge({ width, drag, onDrag }: DockEdgeProps) {
  const save = (assistantWidth: number) => useAppStore.getState().patchUI({ assistantWidth })

  const begin = ({ currentTarget, pointerId, clientX: startX }: PointerEvent<HTMLElement>) => {
    currentTarget.setPointerCapture(pointerId)
    let latest: DockDrag = { width, meansFullscreen: false }
    onDrag(latest)
    const move = ({ clientX }: globalThis.PointerEvent) => {
      const proposed = width + (startX - clientX) / textScale()
      latest = {
        width: clampAssistantWidth(proposed),
        meansFullscreen: proposed * textScale() > window.innerWidth * FULLSCREEN_SHARE,
      }
      onDrag(latest)
    }
    const end = () => {
      currentTarget.removeEventListener("pointermove", move)
      if (latest.meansFullscreen) useAppStore.getState().toggleAssistantFullscreen(true)
      else if (latest.width !== width) save(latest.width)
      onDrag(null)
    }
    currentTarget.addEventListener("pointermove", move)
    currentTarget.addEventListener("lostpointercapture", end, { once: true })
  }
  const nudge = (event: KeyboardEvent) => {
    const step = { ArrowLeft: KEY_STEP_PX, ArrowRight: -KEY_STEP_PX }[event.key]
    if (!step) return
    event.preventDefault()
    save(clampAssistantWidth(width + step))
  }
  return (
    // biome-ignore lint/a11y/useSemanticElements: a rule cannot be moved
    <div
      role="separator"
      aria-orientation="vertical"
      aria-label="Width of the Assistant"
      aria-valuenow={width}
      tabIndex={0}
      title="Drag to resize · drag left to go full screen"
      className={drag ? "dock-edge dragged" : "dock-edge"}
      onPointerDown={begin}
      onKeyDown={nudge}
    />
  )
}
