/** A piece of a line of Markdown, with one style at most. */
export interface InlineRun {
  readonly text: string
  readonly code?: true
  readonly bold?: true
  readonly italics?: true
  readonly link?: string
}

// At one place the first form that fits counts.
const STYLED =
  /`(?<code>[^`]+)`|\*{3}(?<both>[^*]+)\*{3}|\*\*(?<bold>[^*]+)\*\*|\*(?<star>[^*]+)\*|_(?<line>[^_]+)_|\[(?<name>[^\]]+)\]\((?<link>[^)]+)\)/g

export function parseInlineMarkdown(line: string): InlineRun[] {
  const runs: InlineRun[] = []
  let end = 0
  for (const match of line.matchAll(STYLED)) {
    if (match.index > end) runs.push({ text: line.slice(end, match.index) })
    runs.push(styledRun(match.groups ?? {}))
    end = match.index + match[0].length
  }
  if (end < line.length || runs.length === 0) runs.push({ text: line.slice(end) })
  return runs
}

function styledRun({ code, both, bold, star, line, name, link }: Record<string, string | undefined>): InlineRun {
  if (code) return { text: code, code: true }
  if (both) return { text: both, bold: true, italics: true }
  if (bold) return { text: bold, bold: true }
  if (link) return { text: name ?? "", link }
  return { text: star ?? line ?? "", italics: true }
}

export const plainInlineText = (line: string): string =>
  parseInlineMarkdown(line)
    .map(({ text }) => text)
    .join("")
