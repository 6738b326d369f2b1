import { FROM_THE_RIGHT, isMostlyRightToLeft, type Stretch, stretchesOf } from "../../../common/textDirection.ts"

/** What is around a line. */
export interface Surroundings {
  readonly isPageFromRight: boolean
  /** It is a row of a table that is read from the right. */
  readonly isRowFromRight: boolean
  /** It is a cell in a row that is read from the left. */
  readonly isCellFromLeft?: boolean
  /** The next line as it stands on the page. */
  next(): string
}

interface Reading {
  readonly isFromRight: boolean
  /** In the order in which they are read. */
  readonly pieces: readonly Piece[]
}

/**
 * How a line is read, by its letters as they stand on the page. It can have more letters in its addresses and names of
 * programs than in its own words, so it is read in the direction in which its signs stand as people write them.
 */
export function readingOf(line: string, around: Surroundings): Reading {
  const { isPageFromRight, isRowFromRight, isCellFromLeft, next } = around
  const hasWordsFromRight = FROM_THE_RIGHT.test(line)
  if (!hasWordsFromRight && (isRowFromRight || !isPageFromRight)) return reading(line, isRowFromRight, next)
  const [fromLeft, fromRight] = [reading(line, false, next), reading(line, true, next)]
  const isMostly = hasWordsFromRight && (isPageFromRight || isMostlyRightToLeft(line))
  if (directionsIn(line).every(Boolean)) return isMostly ? fromRight : fromLeft
  const [left, right] = [fromLeft, fromRight].map((one) => misplacedSigns(line, one, isPageFromRight))
  return right! < left! || (right === left && isMostly && !isCellFromLeft) ? fromRight : fromLeft
}

/** Closing signs behind a blank, and brackets that open before one. */
const MISPLACED = /(?<!\S)[.,:;!?،؛؟)\]]|[([](?!\S)/gu
/** Such as ".NET". */
const DOT_OF_NAME = /(?<=\s)\.(?=\p{L})/gu

function misplacedSigns(line: string, { pieces }: Reading, isPageFromRight: boolean): number {
  const texts = pieces.map(({ from, to, isBackwards }) => {
    const letters = line.slice(from, to).split("")
    return (isBackwards ? letters.reverse() : letters).join("")
  })
  const text = texts.join("")
  // Where the page tells as much, a dot is no reason to read a line the other way.
  return (isPageFromRight ? text.replace(DOT_OF_NAME, "") : text).match(MISPLACED)?.length ?? 0
}

/** For each letter whether it is read from the right. */
const directionsIn = (text: string): boolean[] =>
  (text.match(/\p{L}/gu) ?? []).map((letter) => FROM_THE_RIGHT.test(letter))

// Signs that go with the foreign words of a line, as they stand on the page: a letter that takes their place, commas on the
// far side of such a word, and brackets that face them.
const FROM_LEFT = [
  "a",
  /(?<=[^\P{L}\u0590-\u08ff]|[\p{N}+#]),(?=\s)/gu,
  /[([](?=\S)[^()[\]\u0590-\u08ff]*(?<=\S)[)\]]/gu,
] as const
const FROM_RIGHT = [
  "א",
  /(?<=\s)[,،](?=[\u0590-\u08ff])/gu,
  /\)(?=\S)(?:[^()\p{L}]|[\u0590-\u08ff])*(?<=\S)\(|\](?=\S)(?:[^[\]\p{L}]|[\u0590-\u08ff])*(?<=\S)\[(?=\s*[\u0590-\u08ff])/gu,
] as const

function reading(seen: string, isFromRight: boolean, next: () => string): Reading {
  const [foreign, comma, brackets] = isFromRight ? FROM_LEFT : FROM_RIGHT
  // A comma between two foreign words goes with them, also when the second one begins the next line.
  const goesOn = seen.search(comma) >= 0 && directionsIn(next()).at(isFromRight ? -1 : 0) === !isFromRight
  const line = (goesOn ? seen.replace(comma, foreign) : seen).replace(
    brackets,
    (words) => foreign + words.slice(1, -1) + foreign,
  )
  // The number of a point stands before a foreign name, not behind it.
  const point = isFromRight ? line.search(/\s[.)]+\p{N}+\s*$/u) : -1
  if (point < 0) return { isFromRight, pieces: piecesOf(line, isFromRight) }
  const number = piecesOf(line.slice(point), isFromRight)
  return {
    isFromRight,
    pieces: [
      ...number.map((piece) => ({ ...piece, from: piece.from + point, to: piece.to + point })),
      ...piecesOf(line.slice(0, point), isFromRight),
    ],
  }
}

interface Piece {
  readonly from: number
  readonly to: number
  /** Read from its end on. */
  readonly isBackwards: boolean
}

/** The pieces of a line as it is seen in the order in which they are read, or of one as it is read in that of the page. */
export function piecesOf(line: string, isFromRight: boolean): Piece[] {
  const pieces: Piece[] = []
  const number = /[\p{Script=Arabic}\p{Script=Syriac}\p{Script=Thaana}]/u.test(line) ? ARABIC_NUMBER : NUMBER
  let from = 0
  const stretches = stretchesOf(line, isFromRight)
  for (const { text, rightToLeft } of isFromRight ? stretches : withNumbersBehind(stretches)) {
    const own: Piece[] = []
    for (const [index, part] of (rightToLeft ? text.split(number) : [text]).entries()) {
      if (part) own.push({ from, to: from + part.length, isBackwards: rightToLeft && index % 2 === 0 })
      from += part.length
    }
    pieces.push(...(rightToLeft && !isFromRight ? own.toReversed() : own))
  }
  return isFromRight ? pieces.toReversed() : pieces
}

/** A number that is read behind a Hebrew word and its comma stands to the left of them, also within an English line. */
function withNumbersBehind(stretches: readonly Stretch[]): Stretch[] {
  return stretches.map(({ text, rightToLeft }, index) => {
    const isWithin = index + (rightToLeft ? 1 : 2) < stretches.length
    if (!isWithin) return { text, rightToLeft }
    const number = NUMBER_BEHIND.exec(rightToLeft ? (stretches[index - 1]?.text ?? "") : text)?.[0] ?? ""
    return { text: rightToLeft ? number + text : text.slice(0, text.length - number.length), rightToLeft }
  })
}

// Numbers are read from the left everywhere. In Arabic texts the signs beside them are not.
const ARABIC_NUMBER = /(\p{N}+(?:[.,:/]\p{N}+)*)/u
const NUMBER = /([\p{Sc}#%°]*\p{N}+(?:[-+.,:/]\p{N}+)*[\p{Sc}#%°]*)/u
const NUMBER_BEHIND = new RegExp(`${NUMBER.source}\\s+[,:;،؛]$`, "u")
