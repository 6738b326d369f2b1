import { listed } from "../edit/operation.ts"

/** What has become of redacted pages. */
export function redactionNotes(pages: readonly number[], isVerified: boolean): string[] {
  if (pages.length === 0) return []
  const [those, them] = pages.length === 1 ? ["that page", "it"] : ["those pages", "them"]
  const shown = `${pages.length === 1 ? "page" : "pages"} ${listed([...pages].sort((a, b) => a - b))}`
  return [
    isVerified
      ? `Redaction removed the text on ${shown} by turning ${them} into a picture. The hidden words are genuinely gone rather than covered — and so is the searchable text for the rest of ${those}.`
      : `Redaction turned ${shown} into a picture, in which the places that were asked for are black. No search finds what else it shows, so more of ${those} can only be redacted in a copy from before this edit.`,
  ]
}
