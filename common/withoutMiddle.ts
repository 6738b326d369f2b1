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
  return `${text.slice(0, start)}\n\n…[${note(left.toLocaleString())}]…\n\n${text.slice(start + left)}`
}
