import * as Y from "yjs"
import { base64ToBytes } from "../../../common/base64.ts"
import { isRecord, textOf } from "../../../common/json.ts"
import { SHARED_TEXT } from "../../../common/sharedText.ts"
import { takeUpdate } from "../../../common/takeUpdate.ts"
import { COLLAB_REMOTE_ORIGIN } from "./origins.ts"
import { personColor } from "./personColor.ts"

/** Who writes under one client id of the shared document. Every opening of the document makes a new one. */
export interface CollabAuthor {
  readonly clientID: string
  /** The client id of the copy that registered it. */
  readonly session: string
  readonly userId: string | null
  readonly email: string
  readonly name: string
  readonly avatarUrl: string | null
  readonly color: string
  readonly at: number
}

export interface AuthorRange {
  readonly from: number
  readonly to: number
  /** Null: written before anybody was registered. */
  readonly author: CollabAuthor | null
}

export interface Contributor {
  readonly author: CollabAuthor
  readonly chars: number
}

export const sharedTextOf = (doc: Y.Doc): Y.Text => doc.getText(SHARED_TEXT)
export const authorsOf = (doc: Y.Doc): Y.Map<unknown> => doc.getMap("pmr-authors")

/** Any copy may write into the map of authors, so nothing in it is taken for granted. */
export function authorForClient(authors: Y.Map<unknown>, clientId: number | string): CollabAuthor | null {
  const entry = authors.get(String(clientId))
  if (!isRecord(entry)) return null
  const [email, name] = [textOf(entry.email), textOf(entry.name)]
  return {
    clientID: String(clientId),
    session: textOf(entry.session),
    userId: textOf(entry.userId) || null,
    email,
    name: name || email || "Someone",
    avatarUrl: textOf(entry.avatarUrl) || null,
    color: personColor(entry.color, email || name),
    at: typeof entry.at === "number" ? entry.at : 0,
  }
}

/** Who wrote what, in the order of the text and without gaps. */
export function collabAuthorRanges(
  text: Y.Text,
  authorOf: (clientId: number) => CollabAuthor | null,
): readonly AuthorRange[] {
  const known = new Map<number, CollabAuthor | null>()
  const ranges: { from: number; to: number; author: CollabAuthor | null }[] = []
  let at = 0
  for (let item = text._start; item; item = item.right) {
    if (item.deleted || !item.countable) continue
    const { client } = item.id
    if (!known.has(client)) known.set(client, authorOf(client))
    const author = known.get(client) ?? null
    const last = ranges.at(-1)
    if (last && last.author?.clientID === author?.clientID) last.to += item.length
    else ranges.push({ from: at, to: at + item.length, author })
    at += item.length
  }
  return ranges
}

/** How much of a text each person wrote, most first. */
export function contributorsOf(ranges: readonly AuthorRange[]): readonly Contributor[] {
  const people = new Map<string, Contributor>()
  for (const { from, to, author } of ranges) {
    if (!author) continue
    const person = author.userId ?? (author.email || author.clientID)
    const known = people.get(person) ?? { author, chars: 0 }
    people.set(person, { ...known, chars: known.chars + to - from })
  }
  return [...people.values()].sort((one, other) => other.chars - one.chars)
}

/** The text of a saved state, and who wrote it. Fails when the state cannot be read. */
export function decodeCollabSnapshot(stateBase64: string): {
  readonly text: string
  readonly ranges: readonly AuthorRange[]
} {
  const doc = new Y.Doc()
  try {
    takeUpdate(doc, base64ToBytes(stateBase64), COLLAB_REMOTE_ORIGIN)
    const text = sharedTextOf(doc)
    const authors = authorsOf(doc)
    return { text: text.toString(), ranges: collabAuthorRanges(text, (clientId) => authorForClient(authors, clientId)) }
  } finally {
    doc.destroy()
  }
}
