import { isPictureTarget, replaceLinks, WIKILINK_RE } from "../../common/notes/wikilinks.ts"

/** The beginning of every address that a wikilink is turned into. */
export const WIKILINK_HREF_PREFIX = "#wikilink:"
export const BRAIN_ADDRESS = "#pmr-brain/"

/** Turns the wikilinks of a note into Markdown links. */
export const wikilinksToLinks = (text: string): string => replaceLinks(text, WIKILINK_RE, toLink)

function toLink(link: string, rawTarget = "", _heading?: string, alias?: string): string {
  const target = rawTarget.trim()
  // With the "!" before it, this is how Markdown shows a picture.
  if (isPictureTarget(target)) return `[${target}](${encodeTarget(target)})`
  return target
    ? `[${alias?.replace(/^\\?\|/, "").trim() || target}](${WIKILINK_HREF_PREFIX}${encodeTarget(target)})`
    : link
}

/** The same for entries of the Company Brain, whose links hold a title and nothing else. */
export const brainLinksToLinks = (text: string): string =>
  replaceLinks(text, /\[\[([^[\]]*)\]\]/, (link, inner = "") => {
    const title = inner.trim()
    return title ? `[${title}](${BRAIN_ADDRESS}${encodeTarget(title)})` : link
  })

/** Round brackets would end the address. */
function encodeTarget(target: string): string {
  return encodeURIComponent(target.toWellFormed()).replace(/\(/g, "%28").replace(/\)/g, "%29")
}

/** What was typed by hand may not be encoded at all: "100%". */
export function decodeTarget(text: string): string {
  try {
    return decodeURIComponent(text)
  } catch {
    return text
  }
}
