/** Lines of the base, from `start` to before `end`, that were replaced. */
interface Hunk {
  readonly start: number
  readonly end: number
  readonly lines: readonly string[]
}

/**
 * What two people have made of the same text, in one. Where both have changed the same lines, the lines of both stay:
 * one that stands there twice is easily deleted, one that is gone is lost.
 */
export function mergeTexts(base: string, theirs: string, ours: string): string {
  if (theirs === ours || ours === base) return theirs
  if (theirs === base) return ours
  const lines = base.split("\n")
  const changes = [hunksBetween(lines, theirs.split("\n")), hunksBetween(lines, ours.split("\n"))] as const
  const merged: string[] = []
  let at = 0
  for (const place of jointPlaces([...changes[0], ...changes[1]])) {
    merged.push(...lines.slice(at, place.start))
    const [their = [], our = []] = changes.map((hunks) => resultAt(place, lines, hunks))
    const before = lines.slice(place.start, place.end)
    merged.push(...(isSame(our, before) ? their : isSame(their, before) ? our : bothOf(their, our, before)))
    at = place.end
  }
  return [...merged, ...lines.slice(at)].join("\n")
}

const isSame = (a: readonly string[], b: readonly string[]) =>
  a.length === b.length && a.every((one, i) => one === b[i])

const bothOf = (theirs: readonly string[], ours: readonly string[], before: readonly string[]) => [
  ...theirs,
  ...ours.filter((line) => !theirs.includes(line) && !before.includes(line)),
]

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
function resultAt({ start, end }: Pick<Hunk, "start" | "end">, base: readonly string[], hunks: readonly Hunk[]) {
  const result: string[] = []
  let at = start
  for (const hunk of hunks) {
    // What was put in behind the last line belongs to the next place.
    const isBehind = hunk.start === end && start < end
    if (hunk.start < start || hunk.end > end || isBehind) continue
    result.push(...base.slice(at, hunk.start), ...hunk.lines)
    at = hunk.end
  }
  return [...result, ...base.slice(at, end)]
}

/** Beyond it the texts have little in common, and the whole middle counts as replaced. */
const MAX_COMPARISONS = 4_000_000

function hunksBetween(base: readonly string[], next: readonly string[]): Hunk[] {
  let start = 0
  while (start < Math.min(base.length, next.length) && base[start] === next[start]) start++
  let tail = 0
  while (tail < Math.min(base.length, next.length) - start && base.at(-1 - tail) === next.at(-1 - tail)) tail++
  const [old, made] = [base.slice(start, base.length - tail), next.slice(start, next.length - tail)]
  if (old.length === 0 && made.length === 0) return []
  const whole = { start, end: start + old.length, lines: made }
  if (old.length * made.length > MAX_COMPARISONS) return [whole]

  // How many lines the rests from each pair of places on have in common.
  const width = made.length + 1
  const common = new Uint32Array((old.length + 1) * width)
  for (let i = old.length - 1; i >= 0; i--) {
    for (let j = made.length - 1; j >= 0; j--) {
      common[i * width + j] =
        old[i] === made[j]
          ? common[(i + 1) * width + j + 1]! + 1
          : Math.max(common[(i + 1) * width + j]!, common[i * width + j + 1]!)
    }
  }
  const hunks: Hunk[] = []
  let [i, j, from, madeFrom] = [0, 0, 0, 0]
  const close = () => {
    if (i > from || j > madeFrom) hunks.push({ start: start + from, end: start + i, lines: made.slice(madeFrom, j) })
  }
  while (i < old.length && j < made.length) {
    if (old[i] === made[j]) {
      close()
      i++
      j++
      from = i
      madeFrom = j
    } else if (common[(i + 1) * width + j]! >= common[i * width + j + 1]!) i++
    else j++
  }
  i = old.length
  j = made.length
  close()
  return hunks
}
