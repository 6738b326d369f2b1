/** A start, end or empty-element tag, by its place in the text. */
export interface Tag {
  /** With its prefix; "" when none can be read. */
  readonly name: string
  readonly start: number
  readonly end: number
  readonly closing: boolean
  readonly selfClosing: boolean
}

const TAG_NAME = /[\w:.-]+/y
const sections = [
  ["<!--", "-->"],
  ["<![CDATA[", "]]>"],
  ["<!", ">"],
  ["<?", ">"],
] as const

/** All tags in their order. A ">" within an attribute ends no tag; an unfinished one ends the scan. */
export function scanTags(xml: string): Tag[] {
  const tags: Tag[] = []
  for (let start = xml.indexOf("<"); start >= 0; ) {
    const second = xml[start + 1]
    if (second === "!" || second === "?") {
      const [opening, closing] = sections.find(([opening]) => xml.startsWith(opening, start))!
      const last = xml.indexOf(closing, start + opening.length)
      if (last < 0) break
      start = xml.indexOf("<", last + closing.length)
      continue
    }
    const end = tagEnd(xml, start)
    if (end < 0) break
    const closing = second === "/"
    const selfClosing = !closing && xml[end - 2] === "/"
    tags.push({ name: tagName(xml, closing ? start + 2 : start + 1), start, end, closing, selfClosing })
    start = xml.indexOf("<", end)
  }
  return tags
}

function tagName(xml: string, start: number): string {
  let at = start
  while (/\s/.test(xml[at] ?? "")) at++
  TAG_NAME.lastIndex = at
  return TAG_NAME.test(xml) ? xml.slice(at, TAG_NAME.lastIndex) : ""
}

/** One past the ">" of the tag that begins at `start`; -1 when there is none. */
function tagEnd(xml: string, start: number): number {
  let end = xml.indexOf(">", start)
  let at = start
  while (end >= 0) {
    // The quotes before it decide whether it belongs to an attribute.
    const quote = nextQuote(xml, at, end)
    if (quote < 0) return end + 1
    const quoteEnd = xml.indexOf(xml[quote]!, quote + 1)
    if (quoteEnd < 0) return -1
    at = quoteEnd + 1
    if (quoteEnd > end) end = xml.indexOf(">", at)
  }
  return -1
}

function nextQuote(xml: string, from: number, to: number): number {
  for (let at = from; at < to; at++) {
    const code = xml.charCodeAt(at)
    if (code === 0x22 || code === 0x27) return at
  }
  return -1
}

// Properties are short. In a damaged file without end tags, each search would go through all that follows.
const MAX_SPAN = 2000

/** Where the element that starts at `from` ends in the list; -1 when it has no end tag. */
export function findCloseIdx(tags: readonly Tag[], from: number, name: string): number {
  let depth = 0
  for (let index = from; index < Math.min(tags.length, from + MAX_SPAN); index++) {
    const tag = tags[index]!
    if (tag.name !== name) continue
    if (tag.selfClosing) {
      if (index === from) return -1
      continue
    }
    depth += tag.closing ? -1 : 1
    if (depth === 0) return index
  }
  return -1
}
