import type { MemoryNote } from "../../../common/records/memory.ts"
import { exactFirst, searchFor } from "../../../common/searchFor.ts"

/** A wikilink that is being typed. */
export interface WikilinkQuery {
  readonly text: string
  /** Where it begins in the draft, behind the brackets. */
  readonly start: number
}

export function wikilinkQuery(draft: string, caret: number): WikilinkQuery | null {
  const open = /\[\[([^[\]\n]*)$/.exec(draft.slice(0, caret))
  return open ? { text: open[1]!, start: caret - open[1]!.length } : null
}

const MOST_SUGGESTIONS = 8

/** The notes that may be meant, without the one that is being written. */
export function suggestNotes(query: string, notes: readonly MemoryNote[], ownName: string): readonly MemoryNote[] {
  const isMeant = searchFor(query.trim())
  const own = ownName.toLowerCase()
  const found = notes.filter(({ name }) => name.toLowerCase() !== own && isMeant(name))
  return exactFirst(found, query, ({ name }) => [name]).slice(0, MOST_SUGGESTIONS)
}

/** The draft with the link completed, and the caret behind it. */
export function completeWikilink(draft: string, caret: number, { start }: WikilinkQuery, name: string) {
  const before = `${draft.slice(0, start)}${name}]]`
  return { draft: before + draft.slice(caret), caret: before.length }
}
