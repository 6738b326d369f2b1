import { FROM_THE_RIGHT, isMostlyRightToLeft } from "../../../common/textDirection.ts"

/** What is around a line. */
export interface Surroundings {
  readonly isPageFromRight: boolean
  /** It is a row of a table that is read from the right. */
  readonly isRowFromRight: boolean
  /** The next line as it stands on the page. */
  next(): string
}

/** Whether a line is read from the right, by its letters as they stand on the page. */
export function isReadFromRight(visual: string, { isPageFromRight, isRowFromRight, next }: Surroundings): boolean {
  const hasWordsFromRight = FROM_THE_RIGHT.test(visual)
  if (!hasWordsFromRight && (isRowFromRight || !isPageFromRight)) return isRowFromRight
  // A line may have more letters in its addresses and names of programs than in its own words.
  const isMostly = hasWordsFromRight && (isPageFromRight || isMostlyRightToLeft(visual))
  return directionOfSigns(visual, next) ?? isMostly
}

const SIGNS = /([([]+)|[.,:;!?،؛؟)\]]+/gu

/** For each letter whether it is read from the right. */
const directionsIn = (text: string): boolean[] =>
  (text.match(/\p{L}/gu) ?? []).map((letter) => FROM_THE_RIGHT.test(letter))

/**
 * As the signs of a line tell: a comma stands close to the word that is read before it, with a blank on its other side.
 * Signs between words of one direction say nothing of the line.
 */
function directionOfSigns(visual: string, next: () => string): boolean | undefined {
  if (directionsIn(visual).every(Boolean)) return undefined
  let sum = 0
  for (const { 0: signs, 1: opening, index } of visual.matchAll(SIGNS)) {
    const [left, right] = [visual.slice(0, index), visual.slice(index + signs.length)]
    const isFreeOnLeft = !/\S$/.test(left)
    // Numbers behind Latin words go with them in both directions.
    if (isFreeOnLeft === !/^\S/.test(right) || /^\s+\p{N}/u.test(right)) continue
    if (directionsIn(left).at(-1) === directionsIn(right)[0]) continue
    const isFromRight = isFreeOnLeft === !opening
    // A comma goes with the foreign words on both of its sides, also where the line ends behind it.
    const isAmongWords = directionsIn(isFromRight ? right : left).every((one) => one === isFromRight)
    const goesOn = () => directionsIn(next()).at(isFromRight ? 0 : -1) === isFromRight
    if (/^[,،]/.test(signs) && isAmongWords && goesOn()) continue
    sum += isFromRight ? 1 : -1
  }
  return sum === 0 ? undefined : sum > 0
}
