import { type CSSProperties, useLayoutEffect, useState } from "react"
import { textScale } from "../../kit/textScale.ts"

const CORNER_PX = 376
const LOW_PX = 160
const GAP_PX = 8
const LOOK_EVERY_MS = 250

/**
 * Lifts what appears in the corner of the window above the message box there: a card must not lie on Send and Stop.
 * Whatever has to stay in reach carries `data-keep-free`.
 */
export function useFreeCorner(isShown: boolean): CSSProperties | undefined {
  const [bottom, setBottom] = useState(0)
  useLayoutEffect(() => {
    if (!isShown) return
    const look = () => setBottom(Math.max(0, ...[...document.querySelectorAll("[data-keep-free]")].map(heightInCorner)))
    look()
    // Message boxes come, go and move for many reasons, and nothing tells of a move.
    const timer = setInterval(look, LOOK_EVERY_MS)
    return () => clearInterval(timer)
  }, [isShown])
  return bottom > 0 ? ({ "--bottom": `${bottom}px` } as CSSProperties) : undefined
}

/** How far an element reaches up from the lower edge of the window, if it reaches into the corner at all. */
function heightInCorner(element: Element): number {
  const { top, right, bottom, height } = element.getBoundingClientRect()
  const scale = textScale()
  const isInCorner =
    height > 0 && right > window.innerWidth - CORNER_PX * scale && bottom > window.innerHeight - LOW_PX * scale
  return isInCorner ? (window.innerHeight - top) / scale + GAP_PX : 0
}
