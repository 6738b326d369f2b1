export interface TextPiece {
  readonly text: string
  readonly isMarked: boolean
}

const MAX_PIECES = 40

/** Cuts a text at the occurrences of a word, given in small letters. */
export function highlightPieces(text: string, term: string): readonly TextPiece[] {
  const pieces: TextPiece[] = []
  const searched = text.toLowerCase()
  let at = 0
  while (term && pieces.length < MAX_PIECES) {
    const found = searched.indexOf(term, at)
    if (found < 0) break
    if (found > at) pieces.push({ text: text.slice(at, found), isMarked: false })
    at = found + term.length
    pieces.push({ text: text.slice(found, at), isMarked: true })
  }
  if (at < text.length || pieces.length === 0) pieces.push({ text: text.slice(at), isMarked: false })
  return pieces
}
