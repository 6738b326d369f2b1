import type { ChatMessage } from "../../../common/records/chat.ts"

export interface MessageRange {
  readonly first: number
  /** Not included. */
  readonly end: number
}

const LINE_PX = 24
const CHARS_IN_LINE = 72
const CARD_PX = 160
const ROOM_PX = 72

const guesses = new WeakMap<ChatMessage, number>()

/** How high a message that was never drawn may be, in pixels. */
export function guessHeight(message: ChatMessage): number {
  const known = guesses.get(message)
  if (known !== undefined) return known
  const heights = message.segments.map((segment) => {
    if (segment.kind === "text") return (segment.text.length / CHARS_IN_LINE + 1) * LINE_PX
    return segment.kind === "thinking" || segment.kind === "tools" ? LINE_PX : CARD_PX
  })
  const guess = Math.round(heights.reduce((sum, height) => sum + height, ROOM_PX))
  guesses.set(message, guess)
  return guess
}

/** The messages that touch the stretch between two places, both in pixels from the top of the list. */
export function messagesBetween(heights: readonly number[], top: number, bottom: number): MessageRange {
  let place = 0
  let first = heights.length
  let end = heights.length
  for (const [index, height] of heights.entries()) {
    if (place >= bottom) {
      end = index
      break
    }
    place += height
    if (place > top) first = Math.min(first, index)
  }
  return { first: Math.min(first, end), end }
}

export function heightOf(heights: readonly number[], { first, end }: MessageRange): number {
  let sum = 0
  for (let index = first; index < end; index++) sum += heights[index]!
  return sum
}
