/** A text in the form in which wording is compared, and for each character the place that it comes from. */
export interface FoldedText {
  readonly text: string
  readonly normMap: readonly number[]
}

/**
 * Letter case, the width of white space and joined letters such as "ﬁ" make no difference. White space at the start is
 * dropped.
 */
export function foldText(text: string): FoldedText {
  const normMap: number[] = []
  const pieces: string[] = []
  let isAfterSpace = true
  for (let at = 0; at < text.length; at++) {
    const character = text[at]!
    const isSpace = /\s/.test(character)
    if (isSpace && isAfterSpace) continue
    isAfterSpace = isSpace
    const folded = isSpace ? " " : foldLetter(character)
    pieces.push(folded)
    for (let count = folded.length; count > 0; count--) normMap.push(at)
  }
  return { text: pieces.join(""), normMap }
}

/** The pieces as one text, which maps to their places in the list. */
export function foldPieces(pieces: readonly string[]): FoldedText {
  const owners: number[] = []
  for (const [index, piece] of pieces.entries()) for (let count = piece.length; count > 0; count--) owners.push(index)
  const { text, normMap } = foldText(pieces.join(""))
  return { text, normMap: normMap.map((at) => owners[at]!) }
}

export const foldWording = (wording: string): string => foldText(wording).text.trim()

function foldLetter(character: string): string {
  if (character < "\u0080") return character.toLowerCase()
  const plain = character.normalize("NFKC")
  // Some accents that stand alone would become a blank and another accent.
  return (/\s/.test(plain) ? character : plain).toLowerCase()
}
