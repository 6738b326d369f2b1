import { listed } from "../edit/operation.ts"

/** What has become of redacted pages. */
export function redactionNotes(pages: readonly number[], isVerified: boolean): string[] {
  if (pages.length === 0) return []
  const [those, them] = pages.length === 1 ? ["that page", "it"] : ["those pages", "them"]
  const shown = named(pages)
  return [
    isVerified
      ? `Redaction removed the text on ${shown} by turning ${them} into a picture. The hidden words are genuinely gone rather than covered — and so is the searchable text for the rest of ${those}.`
      : `Redaction turned ${shown} into a picture, in which the places that were asked for are black. No search finds what else it shows, so more of ${those} can only be redacted in a copy from before this edit.`,
  ]
}

/** Where a person has to look. */
export const scanNotes = (pages: readonly number[]): string[] =>
  pages.length === 0
    ? []
    : [
        `Text recognition can have missed some of the words on ${named(pages)}, which ${pages.length === 1 ? "is a picture or has one" : "are pictures or have some"}. Have somebody look there before this document is sent.`,
      ]

export const named = (numbers: Iterable<number>): string => {
  const pages = [...numbers].sort((a, b) => a - b)
  return `${pages.length === 1 ? "page" : "pages"} ${listed(pages)}`
}
