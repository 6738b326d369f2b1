/** Where a portion ends best, from the best place to the worst. */
const ENDS = ["\n#", "\n\n", "\n", " "]

/** A long text in pieces, none of them longer, so that all of it can be read one after the other. */
export function inPortions(text: string, maxChars: number): readonly string[] {
  const portions: string[] = []
  let start = 0
  while (text.length - start > maxChars) {
    const end = start + endWithin(text.slice(start, start + maxChars))
    portions.push(text.slice(start, end))
    start = end
  }
  return [...portions, text.slice(start)]
}

function endWithin(piece: string): number {
  const places = ENDS.map((end) => piece.lastIndexOf(end) + 1)
  // No portion gets much shorter for it, and no character is cut in half.
  return places.find((place) => place > piece.length * 0.9) ?? piece.length - (/[\ud800-\udbff]$/.test(piece) ? 1 : 0)
}
