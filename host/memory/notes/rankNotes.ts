import { searchForm } from "../../../common/searchFor.ts"
import { searchWords } from "../../../common/searchWords.ts"
import type { NoteRecord } from "./noteRecord.ts"

const POINTS = { wholeName: 100, nameStart: 50, inName: 30, isTag: 14, inTag: 8, inText: 4, pinned: 2, recent: 3 }
const FADE_MS = 10 * 86_400_000
/** They stand around words. Others, as in "C++" and "#4", are parts of them. */
const SIGNS = String.raw`[\p{Terminal_Punctuation}…¿¡"'*_\p{Pi}\p{Pf}\p{Ps}\p{Pe}]+`
const AROUND_WORD = new RegExp(`^${SIGNS}|${SIGNS}$`, "gu")

/** The notes that answer a query with their scores, best first. Parts of words count as found. */
export function rankNotes(
  notes: readonly NoteRecord[],
  query: string,
  limit: number,
  now: number = Date.now(),
): readonly { readonly note: NoteRecord; readonly score: number }[] {
  const whole = searchForm(query.trim())
  if (!whole) return []
  const tokens = searchWords(query).map((word) => {
    const token = word.replace(AROUND_WORD, "") || word
    return { token, end: rareEnd(token) }
  })
  return notes
    .map((note) => ({ note, score: scoreNote(note, whole, tokens, now) }))
    .filter(({ score }) => score > 0)
    .sort((a, b) => b.score - a.score || b.note.updated - a.note.updated)
    .slice(0, limit)
}

interface Token {
  readonly token: string
  /** A text without it doesn't have the token either. */
  readonly end: string
}

/** From the commonest one on. */
const LETTERS = "etaonirshdlcumpfgwybvkxjqz"

/**
 * A word from its rarest letter on. The engine looks for the first letter and compares from there, so a text without this
 * part is soon gone through.
 */
function rareEnd(token: string): string {
  let rarest = 0
  for (let at = 1; at < token.length - 1; at++)
    if (LETTERS.indexOf(token[at]!) > LETTERS.indexOf(token[rarest]!)) rarest = at
  return token.slice(rarest)
}

function scoreNote(note: NoteRecord, whole: string, tokens: readonly Token[], now: number): number {
  const { name, tags, text } = note.searched
  let points = name === whole ? POINTS.wholeName : name.startsWith(whole) ? POINTS.nameStart : 0
  for (const { token, end } of tokens) {
    if (name.includes(token)) points += POINTS.inName
    if (tags.includes(token)) points += POINTS.isTag
    else if (tags.some((tag) => tag.includes(token))) points += POINTS.inTag
    if (text.includes(end) && text.includes(token)) points += POINTS.inText
  }
  return points === 0 ? 0 : points + boost(note, now)
}

/** It fades within a month, and never makes a note a match. */
const boost = ({ pinned, updated }: NoteRecord, now: number): number =>
  (pinned ? POINTS.pinned : 0) + Math.max(0, POINTS.recent - (now - updated) / FADE_MS)
