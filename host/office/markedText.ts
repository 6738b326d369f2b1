interface Piece {
  readonly text: string
  readonly look?: "raised" | "lowered" | "crossed out"
}

const SIGNED = /(<sup>[^<]+<\/sup>|<sub>[^<]+<\/sub>|~~(?=\S)[^~]+(?<=\S)~~)/
const SIGNS = /^(?:<su[bp]>|~~)|(?:<\/su[bp]>|~~)$/g

/** By these signs readers tell what is raised, lowered or crossed out. Whoever takes such a text over means the looks. */
export const piecesOf = (text: string): readonly Piece[] =>
  text.split(SIGNED).flatMap((piece, index): Piece | readonly Piece[] => {
    // Every second one bears signs.
    if (index % 2 === 0) return piece ? { text: piece } : []
    const look = piece.startsWith("~~") ? "crossed out" : piece.startsWith("<sub>") ? "lowered" : "raised"
    return { text: piece.replace(SIGNS, ""), look }
  })
