import { hunksBetween } from "../../common/hunks.ts"

/** Where a place in a text lies after others have changed the text: between the same words, where those are left. */
export function movedPlace(place: number, before: string, after: string): number {
  // Who writes at the end goes along when that line grows there, as by dictated words.
  if (place === before.length && after.startsWith(before) && after[place] !== "\n") return after.length
  const [old, next] = [before.split("\n"), after.split("\n")]
  const line = before.slice(0, place).split("\n").length - 1
  let shift = 0
  for (const { start, end, made } of hunksBetween(old, next)) {
    if (end <= line) shift += made.length - (end - start)
    else if (start <= line) {
      const within = placeWithin(place - startOf(old, start), old.slice(start, end).join("\n"), made.join("\n"))
      return startOf(next, start + shift) + within
    }
  }
  return startOf(next, line + shift) + place - startOf(old, line)
}

const startOf = (lines: readonly string[], line: number): number =>
  lines.slice(0, line).reduce((sum, { length }) => sum + length + 1, 0)

function placeWithin(place: number, old: string, made: string): number {
  let head = 0
  while (head < place && old[head] === made[head]) head++
  if (head === place) return place
  const behind = old.length - place
  let tail = 0
  while (tail < behind && tail < made.length - head && old.at(-1 - tail) === made.at(-1 - tail)) tail++
  return made.length - tail
}
