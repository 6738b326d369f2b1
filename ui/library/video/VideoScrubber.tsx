import { type KeyboardEvent, type PointerEvent, useState } from "react"
import { cx } from "../../kit/index.ts"

interface VideoScrubberProps {
  /** How much has been played, from 0 to 1. */
  frac: number
  onSeek: (frac: number) => void
}

const KEY_STEP = 0.02

/** The line on which one sees and chooses the place in a film. */
export function VideoScrubber({ frac, onSeek }: VideoScrubberProps) {
  const [isDragged, setIsDragged] = useState(false)
  const seekTo = ({ currentTarget, clientX }: PointerEvent<HTMLElement>) => {
    const { left, width } = currentTarget.getBoundingClientRect()
    onSeek(Math.min(1, Math.max(0, (clientX - left) / Math.max(1, width))))
  }
  const press = (event: KeyboardEvent) => {
    const step = { ArrowLeft: -KEY_STEP, ArrowRight: KEY_STEP }[event.key]
    if (!step) return
    event.preventDefault()
    onSeek(Math.min(1, Math.max(0, frac + step)))
  }
  return (
    <div
      role="slider"
      aria-label="Position in the video"
      aria-valuemin={0}
      aria-valuemax={100}
      aria-valuenow={Math.round(frac * 100)}
      tabIndex={0}
      className={cx("scrubber", { dragged: isDragged })}
      onPointerDown={(event) => {
        event.currentTarget.setPointerCapture(event.pointerId)
        setIsDragged(true)
        seekTo(event)
      }}
      onPointerMove={(event) => isDragged && seekTo(event)}
      onPointerUp={() => setIsDragged(false)}
      onPointerCancel={() => setIsDragged(false)}
      onKeyDown={press}
    >
      <i style={{ width: `${frac * 100}%` }} />
    </div>
  )
}
