import type { PlaybookDraft } from "../../../common/records/automation.ts"

export interface PlaybookText {
  /** What stands between the two lines of hyphens at the top: flat, one field a line. */
  readonly fields: Readonly<Record<string, string>>
  readonly body: string
}

const FRONTMATTER = /^\s*---[ \t]*\r?\n([\s\S]*?)(?<=\n)---[ \t]*(?:\r?\n|$)/

export function parsePlaybook(text: string): PlaybookText {
  const [block = "", lines = ""] = FRONTMATTER.exec(text) ?? []
  const fields: Record<string, string> = {}
  for (const line of lines.split(/\r?\n/)) {
    const colon = line.indexOf(":")
    const key = line.slice(0, Math.max(colon, 0)).trim()
    if (key)
      fields[key] = line
        .slice(colon + 1)
        .trim()
        .replace(/^["']|["']$/g, "")
  }
  return { fields, body: text.slice(block.length).trim() }
}

/** The first line of the procedure that is no heading. */
export const firstSentence = (body: string): string =>
  (body.split(/\r?\n/).find((line) => line.trim() && !line.startsWith("#")) ?? "").slice(0, 140)

export function buildPlaybookMarkdown({ name, description, icon, body }: PlaybookDraft): string {
  const fields = Object.entries({ name, description, icon }).flatMap(([key, value]) =>
    value ? [`${key}: ${oneLine(value)}`] : [],
  )
  return ["---", ...fields, "---", "", `${body.trim()}\n`].join("\n")
}

function oneLine(value: string): string {
  const line = value.replace(/\r?\n/g, " ").trim()
  // A quote at either end would be taken for the value's own.
  return /^["']|["']$/.test(line) ? `"${line}"` : line
}
