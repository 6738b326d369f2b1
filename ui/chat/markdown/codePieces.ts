const MIN_CHARS = 4000

/**
 * Cuts long code where a new part begins at the left edge, so that each piece can be coloured alone: code that is still
 * being written then costs no more than its last piece.
 */
export function codePieces(code: string): readonly string[] {
  const pieces: string[] = []
  let start = 0
  for (const { index } of code.matchAll(/\n\n(?=\S)/g)) {
    const end = index + 2
    if (end - start < MIN_CHARS) continue
    pieces.push(code.slice(start, end))
    start = end
  }
  return [...pieces, code.slice(start)]
}
