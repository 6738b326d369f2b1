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

const EARLIER_GAP = /\n\n…\[(\d[\d\s.,’]*) characters [^\]]*\]…\n\n/g

/** How long a text was before something was left out of it: whoever cuts it again counts from there. */
export function wholeLength(text: string): number {
  let length = text.length
  for (const [gap, left] of text.matchAll(EARLIER_GAP)) length += Number(left!.replace(/\D/g, "")) - gap.length
  return length
}
