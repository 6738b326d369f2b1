import { type RefObject, startTransition, useLayoutEffect, useRef, useState } from "react"
import { flushSync } from "react-dom"
import type { ChatMessage } from "../../../common/records/chat.ts"
import { guessHeight, heightOf, type MessageRange, messagesBetween } from "./messageHeights.ts"
import { goToPlace, type ReadingPlace, rowsOf } from "./readingPlaces.ts"
import { useSelectedMessages } from "./useSelectedMessages.ts"

/** Messages this near to the view have to be drawn already… */
const NEAR_PX = 400
/** …and when they are not, these are drawn. */
const FAR_PX = 1200

export interface MessageWindow {
  /** In their order: the messages to draw, and the room in pixels for those between them that are not drawn. */
  readonly rows: readonly (ChatMessage | { readonly id: string; readonly room: number })[]
  /** Draws the end of the list, wherever the view is. */
  readonly showEnd: () => void
}

/**
 * Draws only the part of a long chat around the view, beginning at its end or at a place, and what is selected. What is
 * drawn carries its message's id in `data-message`. When a message turns out higher or lower than guessed, the browser
 * keeps the view where it is.
 */
export function useMessageWindow(
  scroller: RefObject<HTMLElement | null>,
  content: RefObject<HTMLElement | null>,
  messages: readonly ChatMessage[],
  place: ReadingPlace | undefined,
): MessageWindow {
  const measured = useRef(new Map<string, number>())
  const heights = heightsOf(messages, measured.current)
  const total = heightOf(heights, { first: 0, end: heights.length })
  const tail = (px: number) => messagesBetween(heights, total - px, Number.POSITIVE_INFINITY)
  // An end behind the last message goes along with new ones.
  const [range, setRange] = useState<MessageRange>(() => {
    if (!place) return { first: tail(window.innerHeight).first, end: Number.POSITIVE_INFINITY }
    const first = messages.findIndex(({ id }) => id === place.messageId)
    const top = heightOf(heights, { first: 0, end: first + 1 })
    const { end } = messagesBetween(heights, top, top + FAR_PX)
    return { first, end: end === messages.length ? Number.POSITIVE_INFINITY : end }
  })
  const first = Math.min(range.first, Math.max(messages.length - 1, 0))
  const end = Math.min(range.end, messages.length)

  const latest = useRef({ messages, first, end })
  useLayoutEffect(() => {
    latest.current = { messages, first, end }
  })

  // The browser holds the view where it is only once it has shown the list. What is drawn above before would move it.
  const placeToHold = useRef(place)
  // biome-ignore lint/correctness/useExhaustiveDependencies: what is drawn has changed
  useLayoutEffect(() => {
    if (scroller.current && placeToHold.current) goToPlace(scroller.current, placeToHold.current)
  }, [scroller, first, end])

  useLayoutEffect(() => {
    const element = scroller.current
    if (!element || !content.current) return
    /** Draws what comes near when the page has time, and what is missing in the view by `atOnce`. */
    const drawNeeded = (atOnce: (draw: () => void) => void) => {
      const { messages, first, end } = latest.current
      for (const row of rowsOf(element)) measured.current.set(row.dataset.message!, row.offsetHeight)
      const heights = heightsOf(messages, measured.current)
      const top = element.scrollTop
      const bottom = top + element.clientHeight
      const around = (px: number) => messagesBetween(heights, top - px, bottom + px)
      const isDrawn = (wanted: MessageRange) => wanted.first >= first && wanted.end <= end
      const draw = (wanted: MessageRange) =>
        setRange({ first: wanted.first, end: wanted.end === messages.length ? Number.POSITIVE_INFINITY : wanted.end })
      if (!isDrawn(around(0))) atOnce(() => draw(around(NEAR_PX)))
      else if (!isDrawn(around(NEAR_PX))) startTransition(() => draw(around(FAR_PX)))
    }
    // Else a jump would show an empty list for a frame.
    const update = () => drawNeeded(flushSync)
    drawNeeded((draw) => draw())
    element.addEventListener("scroll", update, { passive: true })
    const observer = new ResizeObserver(() => {
      update()
      placeToHold.current = undefined
    })
    observer.observe(element)
    observer.observe(content.current)
    return () => {
      element.removeEventListener("scroll", update)
      observer.disconnect()
    }
  }, [scroller, content])

  const selected = useSelectedMessages(scroller, messages)
  const [upper, lower] = withRange({ first, end }, selected)
  const room = (id: string, first: number, end: number) => ({ id, room: heightOf(heights, { first, end }) })
  return {
    rows: [
      room("room above", 0, upper.first),
      ...messages.slice(upper.first, upper.end),
      ...(lower ? [room("room between", upper.end, lower.first), ...messages.slice(lower.first, lower.end)] : []),
      room("room below", (lower ?? upper).end, messages.length),
    ],
    showEnd: () => setRange({ first: tail(FAR_PX).first, end: Number.POSITIVE_INFINITY }),
  }
}

/** Both in their order, or as one where they touch. */
function withRange(one: MessageRange, other: MessageRange | undefined): readonly [MessageRange, MessageRange?] {
  if (!other) return [one]
  const [upper, lower] = one.first <= other.first ? [one, other] : [other, one]
  return upper.end < lower.first ? [upper, lower] : [{ first: upper.first, end: Math.max(upper.end, lower.end) }]
}

function heightsOf(messages: readonly ChatMessage[], measured: ReadonlyMap<string, number>): readonly number[] {
  return messages.map((message) => measured.get(message.id) ?? guessHeight(message))
}
