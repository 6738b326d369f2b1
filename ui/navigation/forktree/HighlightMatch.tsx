import { highlightPieces } from "../../kit/display/highlightPieces.ts"

/** A text with the searched words marked. */
export function HighlightMatch({ text, query }: { text: string; query: string }) {
  return highlightPieces(text, query.trim().toLowerCase()).map((piece, index) =>
    // biome-ignore lint/suspicious/noArrayIndexKey: the pieces are only texts
    piece.isMarked ? <mark key={index}>{piece.text}</mark> : piece.text,
  )
}
