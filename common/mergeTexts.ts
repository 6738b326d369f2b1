import { type Hunk, hunksBetween, wordsOf } from "./hunks.ts"
import { withUnixLineEnds } from "./lineEnds.ts"

type Parts = readonly string[]

/**
 * What two people have made of the same text, in one. Where both have changed the same words, the lines of both stay:
 * one that stands there twice is easily deleted, one that is gone is lost. `onClash` hears of it.
 */
export function mergeTexts(base: string, theirs: string, ours: string, onClash = () => {}): string {
  if (theirs === ours || ours === base) return theirs
  if (theirs === base) return ours
  const texts = [base, theirs, ours] as const
  if (texts.some(hasReturns) && !texts.every(hasReturns)) {
    // Lines that differ in their ends alone are the same.
    return mergeTexts(withUnixLineEnds(base), withUnixLineEnds(theirs), withUnixLineEnds(ours), onClash)
  }
  const settle = (before: Parts, their: Parts, our: Parts) => mergeLines(before, their, our, onClash)
  return mergeParts(base.split("\n"), theirs.split("\n"), ours.split("\n"), settle).join("\n")
}

const hasReturns = (text: string): boolean => text.includes("\r")

/** Lines that both have changed. */
function mergeLines(before: Parts, theirs: Parts, ours: Parts, onClash: () => void): Parts {
  let isSameWord = false
  const [base = [], their = [], our = []] = [before, theirs, ours].map((lines) => wordsOf(lines.join("\n")))
  const words = mergeParts(base, their, our, () => {
    isSameWord = true
    return []
  })
  // Words make no sense without the lines that they were added to, and two new lines have none in common.
  const areSameLines = [before, theirs, ours].every((lines) => lines.join("") !== "")
  if (!isSameWord && areSameLines) return words.join("").split("\n")
  if (before.join("")) onClash()
  const known = new Set([...theirs, ...before])
  return [...theirs, ...withBlankLines(ours, (line) => !known.has(line))]
}

/** A blank line goes with the words behind it. The last ones stay: somebody begins a paragraph there. */
function withBlankLines(lines: Parts, isWanted: (line: string) => boolean): Parts {
  const wanted: string[] = []
  let blank: string[] = []
  for (const line of lines) {
    blank.push(line)
    if (!line.trim()) continue
    if (isWanted(line)) wanted.push(...blank)
    blank = []
  }
  return [...wanted, ...blank]
}

/** `settle` decides on a place that both have changed, each in a way of their own. */
function mergeParts(
  base: Parts,
  theirs: Parts,
  ours: Parts,
  settle: (before: Parts, theirs: Parts, ours: Parts) => Parts,
): Parts {
  const changes = [hunksBetween(base, theirs), hunksBetween(base, ours)] as const
  const merged: string[] = []
  let at = 0
  for (const place of jointPlaces([...changes[0], ...changes[1]])) {
    merged.push(...base.slice(at, place.start))
    const [their = [], our = []] = changes.map((hunks) => resultAt(place, base, hunks))
    const before = base.slice(place.start, place.end)
    if (isSame(our, before) || isSame(our, their)) merged.push(...their)
    else merged.push(...(isSame(their, before) ? our : settle(before, their, our)))
    at = place.end
  }
  return [...merged, ...base.slice(at)]
}

const isSame = (a: Parts, b: Parts) => a.length === b.length && a.every((one, i) => one === b[i])

/** Places of the base that one of the two or both have changed; those that overlap are one. */
function jointPlaces(hunks: readonly Hunk[]): Pick<Hunk, "start" | "end">[] {
  const places: { start: number; end: number }[] = []
  for (const { start, end } of [...hunks].sort((a, b) => a.start - b.start)) {
    const last = places.at(-1)
    if (last && (start < last.end || start === last.start)) last.end = Math.max(last.end, end)
    else places.push({ start, end })
  }
  return places
}

/** What one side has made of a place. */
function resultAt({ start, end }: Pick<Hunk, "start" | "end">, base: Parts, hunks: readonly Hunk[]): Parts {
  const result: string[] = []
  let at = start
  for (const hunk of hunks) {
    // What was put in behind the last part belongs to the next place.
    const isBehind = hunk.start === end && start < end
    if (hunk.start < start || hunk.end > end || isBehind) continue
    result.push(...base.slice(at, hunk.start), ...hunk.made)
    at = hunk.end
  }
  return [...result, ...base.slice(at, end)]
}
