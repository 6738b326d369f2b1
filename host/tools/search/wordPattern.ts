/**
 * In a regular expression `\b` and `\w` stand for English letters alone. This is the pattern with those of every
 * language. `loosely`, it finds more than that, and much sooner.
 */
export function wordPattern(pattern: string, loosely = false): string {
  if (!/\\[bw]/i.test(pattern)) return pattern
  sets ??= findSets()
  const { letters, others, edge } = sets
  let isInSet = false
  return pattern.replace(/\\.|[[\]]/gs, (token) => {
    if (token === "[") isInSet = true
    if (token === "]") isInSet = false
    // What comes first is no end of a range, whatever stands beside it.
    if (isInSet) return token === "\\w" ? `\\w${letters}` : token === "\\W" ? `\\s${others}` : token
    if (token === "\\w") return loosely ? "[\\w\\x80-\\uffff]" : `[${letters}]`
    if (token === "\\W") return loosely ? token : `[${others}]`
    if (token === "\\b") return loosely ? "(?:)" : edge
    if (token === "\\B") return loosely ? "(?:)" : `(?!${edge})`
    return token
  })
}

let sets: ReturnType<typeof findSets> | undefined

function findSets() {
  const characters = String.fromCharCode(...Array(0x10000).keys())
  const rangesOf = (runs: RegExp) =>
    characters
      .match(runs)
      ?.map((run) => `${escaped(run)}-${escaped(run.slice(-1))}`)
      .join("")
  const letters = rangesOf(/[\p{L}\p{M}\p{Nd}_]+/gu)
  // Without scripts that have no blanks between words, or endings that foreign words take too: "PDFを", "PDF를".
  const joined = rangesOf(
    /(?:(?![\p{scx=Hang}\p{scx=Hani}\p{scx=Hira}\p{scx=Kana}\p{scx=Khmr}\p{scx=Laoo}\p{scx=Mymr}\p{scx=Thai}])[\p{L}\p{M}\p{Nd}_])+/gu,
  )
  return {
    letters,
    others: rangesOf(/[^\p{L}\p{M}\p{Nd}_]+/gu),
    edge: `(?:(?<![${joined}])(?=[${letters}])|(?<=[${letters}])(?![${joined}]))`,
  }
}

const escaped = (character: string): string => `\\u${character.charCodeAt(0).toString(16).padStart(4, "0")}`
