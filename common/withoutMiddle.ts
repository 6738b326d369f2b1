interface Cut {
  /** How much of what is kept stands before the gap. */
  readonly head?: number
  /** What stands in the gap. `left` is how many characters are missing. */
  readonly note?: (left: string) => string
}

/**
 * A text for a model that must not be longer: all of it, or its beginning and its end, with a word between them on how
 * much is missing. Whoever shortens a text for a model does it here, so that no part is taken for the whole.
 */
export function withoutMiddle(
  text: string,
  maxChars: number,
  { head = 0.7, note = (left) => `${left} characters are left out here` }: Cut = {},
): string {
  const left = text.length - maxChars
  if (left <= 0) return text
  const start = Math.round(maxChars * head)
  const missing = wholeLength(text.slice(start, start + left))
  return `${text.slice(0, start)}\n\n…[${note(missing.toLocaleString())}]…\n\n${text.slice(start + left)}`
}

const EARLIER_GAP = /\n\n?…\[(?:The other )?(\d[\d\s.,’]*) characters [^\]]*\](?:…\n\n)?/g
const EARLIER_END = /\n\n…\[\S+ returned (\d[\d\s.,’]*) chars; showing the first (\d[\d\s.,’]*)\. [^\]]*\]/g

/** How long a text was before something was left out of it: whoever cuts it again counts from there. */
export function wholeLength(text: string): number {
  let length = text.length
  for (const [gap, left] of text.matchAll(EARLIER_GAP)) length += countIn(left!) - gap.length
  for (const [end, whole, shown] of text.matchAll(EARLIER_END)) length += countIn(whole!) - countIn(shown!) - end.length
  return length
}

const countIn = (written: string): number => Number(written.replace(/\D/g, ""))

const MAX_NOTE_CHARS = 1000

/**
 * What stands below a tool's answer, such as "[Showing lines 1-80 of 900.]", to be kept when the answer is cut. How it goes
 * on is left out: that would pass over what is cut off.
 */
export function noteOnWhole(text: string): string {
  const [, note] = /\n\n(?:Of the whole it said: )?(\[.*\])$/s.exec(text.slice(-MAX_NOTE_CHARS)) ?? []
  return note ? `\n\nOf the whole it said: ${note.replace(/\. [A-Z].*\]$/s, ".]")}` : ""
}
