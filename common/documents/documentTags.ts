/** Places in a document's text; -1 where there is no such tag. */
export interface TagPositions {
  /** Behind the opening tag. */
  readonly headOpen: number
  readonly headClose: number
  /** Behind the opening tag. */
  readonly bodyOpen: number
  readonly bodyClose: number
}

// Scripts and comments come first, so that a tag that is only written about inside them is never taken for one.
const TAGS = /<script\b[^>]*>[\s\S]*?<\/script\s*>|<!--[\s\S]*?-->|<(\/?)(head|body)\b[^>]*>/gi

export function tagPositions(html: string): TagPositions {
  const found = { headOpen: -1, headClose: -1, bodyOpen: -1, bodyClose: -1 }
  for (const { 0: text, 1: slash, 2: name, index } of html.matchAll(TAGS)) {
    if (!name) continue
    const tag = name.toLowerCase() as "head" | "body"
    if (!slash) {
      if (found[`${tag}Open`] < 0) found[`${tag}Open`] = index + text.length
    } else if (tag === "body" || found.headClose < 0) found[`${tag}Close`] = index
  }
  return found
}

export function atBodyStart(html: string, tag: string): string {
  const { bodyOpen, headClose } = tagPositions(html)
  return insert(html, tag, [bodyOpen, headClose, 0])
}

export function atBodyEnd(html: string, tag: string): string {
  return insert(html, tag, [tagPositions(html).bodyClose, html.length])
}

export function atHeadStart(html: string, tag: string): string {
  const { headOpen, bodyOpen } = tagPositions(html)
  return insert(html, tag, [headOpen, bodyOpen, 0])
}

/** At the first place that exists. */
function insert(html: string, tag: string, places: readonly number[]): string {
  const place = places.find((index) => index >= 0) ?? 0
  return html.slice(0, place) + tag + html.slice(place)
}
