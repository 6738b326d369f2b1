import type { Paragraph, Run } from "./paragraphs.ts"

const LONGEST = 60

/**
 * The words of a paragraph that are raised, lowered or crossed out, in whole or in part, with marks for it, such as
 * "10<sup>3</sup>". `show` gives the text between two places.
 */
export function markedWords({ text, segments, runs }: Paragraph, show: (from: number, to: number) => string): string[] {
  const words: { end: number; marked: string }[] = []
  for (const segment of segments) {
    const marks = marksOf(runs[segment.runIdx])
    if (!marks || !segment.text.trim()) continue
    const from = segment.to - segment.text.trimStart().length
    const to = segment.from + segment.text.trimEnd().length
    const start = from - /\S*$/.exec(text.slice(0, from))![0].length
    const marked = marks[0] + shortened(show(from, to)) + marks[1]
    const last = words.at(-1)
    if (last && !text.slice(last.end, start).trim()) {
      // Programs write what looks the same in pieces.
      const seam = new RegExp(`${marks[1]}(\\s*)${marks[0]}`)
      last.marked = `${last.marked}${show(last.end, from)}${marked}`.replace(seam, "$1")
      last.end = to
    } else words.push({ end: to, marked: show(start, from) + marked })
  }
  return words.map(({ end, marked }) => marked + show(end, end + /^\S*/.exec(text.slice(end))![0].length))
}

function marksOf(run: Run | undefined): readonly [string, string] | undefined {
  const looks = run?.rPr.replace(/<w:rPrChange.*/s, "") ?? ""
  if (/<w:d?strike(?:\s+w:val="(?:1|true|on)")?\s*\/>/.test(looks)) return ["~~", "~~"]
  const name = /<w:vertAlign\s+w:val="(super|sub)script"/.exec(looks)?.[1]?.replace("super", "sup")
  return name ? [`<${name}>`, `</${name}>`] : undefined
}

const shortened = (text: string): string =>
  text.length > LONGEST ? `${text.slice(0, LONGEST / 2)}…${text.slice(-LONGEST / 4)}` : text
