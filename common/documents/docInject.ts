/** Places in a document's text; -1 where there is no such tag. */
interface TagPositions {
  /** Behind the opening tag. */
  readonly headOpen: number
  readonly headClose: number
  /** Behind the opening tag. */
  readonly bodyOpen: number
  readonly bodyClose: number
}

const BEGINNINGS = /<script\b|<!--|<(\/?)(head|body)\b/gi

/** Reads the text once, however it is written: documents come from anywhere, and whoever serves them must not stand still. */
function tagPositions(html: string): TagPositions {
  const found = { headOpen: -1, headClose: -1, bodyOpen: -1, bodyClose: -1 }
  const [tagEnd, scriptEnd, commentEnd] = [/>/g, /<\/script\s*>/gi, /-->/g].map((end) => endFinder(html, end))
  let read = 0
  for (const { 0: text, 1: slash, 2: name, index } of html.matchAll(BEGINNINGS)) {
    if (index < read) continue
    const end = text === "<!--" ? commentEnd!(index + text.length) : tagEnd!(index)
    const isScript = !name && text !== "<!--"
    // A tag that is only written about inside a script or a comment is never taken for one.
    read = isScript && end >= 0 ? scriptEnd!(end) : end
    if (!name || end < 0) continue
    const tag = name.toLowerCase() as "head" | "body"
    if (!slash) {
      if (found[`${tag}Open`] < 0) found[`${tag}Open`] = end
    } else if (tag === "body" || found.headClose < 0) found[`${tag}Close`] = index
  }
  return found
}

/** Answers where the next match behind a place ends, or -1. It is asked for places that only go up. */
function endFinder(html: string, pattern: RegExp): (from: number) => number {
  let next: RegExpExecArray | null | undefined
  return (from) => {
    if (next === undefined || (next && next.index < from)) {
      pattern.lastIndex = from
      next = pattern.exec(html)
    }
    return next ? next.index + next[0].length : -1
  }
}

export function atBodyStart(html: string, tag: string): string {
  const { bodyOpen, headClose } = tagPositions(html)
  return insert(html, tag, [bodyOpen, headClose])
}

export function atBodyEnd(html: string, tag: string): string {
  return insert(html, tag, [tagPositions(html).bodyClose, html.length])
}

export function atHeadStart(html: string, tag: string): string {
  const { headOpen, bodyOpen } = tagPositions(html)
  return insert(html, tag, [headOpen, bodyOpen])
}

const DOCTYPE = /^\s*<!doctype[^>]*>/i

/** At the first place that exists, or the start. A browser goes by the first thing in a page, and that stays first. */
function insert(html: string, tag: string, places: readonly number[]): string {
  const place = places.find((index) => index >= 0) ?? DOCTYPE.exec(html)?.[0].length ?? 0
  return html.slice(0, place) + tag + html.slice(place)
}
