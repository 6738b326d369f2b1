import { type RefObject, useLayoutEffect, useState } from "react"

const STEP_PX = 280
const MARGIN_PX = 560

/**
 * Which rows of a long list are near enough to be drawn: from `first` up to, not including, `end`. `tops` holds the place
 * of each row, in order. The list scrolls in `scroller`, and keeps the height of all rows.
 */
export function useRowWindow(
  scroller: RefObject<HTMLElement | null>,
  tops: readonly number[],
): { first: number; end: number } {
  const [view, setView] = useState({ from: 0, to: 1000 })
  useLayoutEffect(() => {
    const element = scroller.current
    if (!element) return
    const measure = () => {
      // In steps, so that most of the scrolling draws nothing anew.
      const from = Math.floor(element.scrollTop / STEP_PX) * STEP_PX
      const to = Math.ceil((element.scrollTop + element.clientHeight) / STEP_PX) * STEP_PX
      setView((before) => (before.from === from && before.to === to ? before : { from, to }))
    }
    measure()
    element.addEventListener("scroll", measure, { passive: true })
    const observer = new ResizeObserver(measure)
    observer.observe(element)
    return () => {
      element.removeEventListener("scroll", measure)
      observer.disconnect()
    }
  }, [scroller])
  return {
    first: Math.max(0, countUpTo(tops, view.from - MARGIN_PX) - 1),
    end: countUpTo(tops, view.to + MARGIN_PX),
  }
}

/** How many rows begin at or above a place. */
function countUpTo(tops: readonly number[], place: number): number {
  let low = 0
  let high = tops.length
  while (low < high) {
    const middle = (low + high) >> 1
    if (tops[middle]! <= place) low = middle + 1
    else high = middle
  }
  return low
}
