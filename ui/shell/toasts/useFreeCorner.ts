import { type CSSProperties, useLayoutEffect, useState } from "react"
import { useAppStore } from "../../state/store.ts"
import { textScale } from "../kit/textScale.ts"

const CORNER_PX = 376
const GAP_PX = 8

/**
 * Lifts what appears in the corner of the window above the message box there: a card must not lie on Send and Stop.
 * Whatever has to stay in reach carries `data-keep-free`.
 */
export function useFreeCorner(isShown: boolean): CSSProperties | undefined {
  const place = useAppStore(({ nav, activeChatId }) => `${nav} ${activeChatId}`)
  const [bottom, setBottom] = useState(0)
  // biome-ignore lint/correctness/useExhaustiveDependencies: another view or chat has another message box
  useLayoutEffect(() => {
    if (!isShown) return
    const kept = [...document.querySelectorAll("[data-keep-free]")]
    const look = () => setBottom(Math.max(0, ...kept.map(heightInCorner)))
    const observer = new ResizeObserver(look)
    for (const element of kept) observer.observe(element)
    return () => observer.disconnect()
  }, [isShown, place])
  return bottom > 0 ? { bottom } : undefined
}

/** How far an element reaches up from the lower edge of the window, if it reaches into the corner at all. */
function heightInCorner(element: Element): number {
  const { top, right, height } = element.getBoundingClientRect()
  const scale = textScale()
  const isInCorner = height > 0 && right > window.innerWidth - CORNER_PX * scale
  return isInCorner ? (window.innerHeight - top) / scale + GAP_PX : 0
}
