import { WIKILINK_RE } from "./wikilinks.ts"

/** The first line of a note that is neither a heading nor a rule, without its markup. */
export function noteExcerpt(text: string, maxLen = 160): string {
  for (const rawLine of text.split("\n")) {
    const line = rawLine.trim()
    if (!line || line.startsWith("#") || line.startsWith("---")) continue
    const plain = line.replace(WIKILINK_RE, "$1").replace(/[*_`>]/g, "")
    return plain.length > maxLen ? `${plain.slice(0, maxLen - 1)}…` : plain
  }
  return ""
}
