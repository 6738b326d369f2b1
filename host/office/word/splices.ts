/** The characters from `start` up to `end` become `text`. */
export interface Splice {
  readonly start: number
  readonly end: number
  readonly text: string
}

/** The text from `from` to `to` as the splices make it. Of several at one place the first planned one comes first. */
export function applySplices(text: string, splices: readonly Splice[], from = 0, to = text.length): string {
  const ordered = splices
    .map((splice, order) => ({ ...splice, order }))
    .sort((a, b) => a.start - b.start || a.end - b.end || a.order - b.order)
  const pieces: string[] = []
  let at = from
  for (const splice of ordered) {
    if (splice.start < at) throw new Error("internal: overlapping edits in one document region")
    pieces.push(text.slice(at, splice.start), splice.text)
    at = splice.end
  }
  return pieces.join("") + text.slice(at, to)
}
