import * as Y from "yjs"
import { isRecord, type JsonRecord, recordOf, textOf } from "../../../common/json.ts"
import type { CollabPresenceEntry } from "../../../common/records/coediting.ts"
import { personColor } from "./personColor.ts"

/** A part of the rendered document, as its inspector names it. */
export interface PointedSection {
  readonly path: string
  readonly label: string
}

/** Another copy of the document that is open now. */
export interface CollabPeer {
  readonly clientId: string
  /** Its client id within the shared document. */
  readonly yClientId: number
  readonly email: string
  readonly name: string
  readonly color: string
  readonly avatarUrl: string | null
  /** In this copy's text. */
  readonly selection: { readonly from: number; readonly to: number } | null
  readonly section: PointedSection | null
  readonly hover: PointedSection | null
  readonly typing: boolean
}

/** What a copy says of itself, made safe to draw. */
export interface PresentCopy {
  readonly clientId: string
  readonly yClientId: number
  readonly email: string
  readonly user: {
    readonly name: string
    readonly color: string
    readonly email: string
    readonly avatarUrl: string | null
  }
  readonly cursor: JsonRecord | null
  readonly section: PointedSection | null
  readonly hover: PointedSection | null
  readonly typedAt: number
}

/** Null when the entry says nothing that can be used. */
export function readPresence(entry: CollabPresenceEntry): PresentCopy | null {
  const { client_id: clientId, user_email: email = "" } = entry
  const { clientID, state } = recordOf(entry.state)
  const yClientId = Number(clientID)
  if (!yClientId || !isRecord(state)) return null
  const user = recordOf(state.user)
  return {
    clientId,
    yClientId,
    email,
    user: {
      name: textOf(user.name) || email || "someone",
      color: personColor(user.color, email || clientId),
      email,
      avatarUrl: textOf(user.avatarUrl) || null,
    },
    cursor: isRecord(state.cursor) ? state.cursor : null,
    section: sectionOf(state.section),
    hover: sectionOf(state.hover),
    typedAt: Number(recordOf(state.typing).at) || 0,
  }
}

function sectionOf(value: unknown): PointedSection | null {
  const { path, label } = recordOf(value)
  return textOf(path) ? { path: textOf(path), label: textOf(label) || "section" } : null
}

/** Where a cursor stands in this copy of the text. Null when its place is not known here. */
export function resolveSelection(text: Y.Text, cursor: unknown): { readonly from: number; readonly to: number } | null {
  const { anchor, head } = recordOf(cursor)
  const [one, other] = [placeOf(text, anchor), placeOf(text, head)]
  return one === null || other === null ? null : { from: Math.min(one, other), to: Math.max(one, other) }
}

/** The cursor in the form in which an editor draws it, or null where the drawing would break. */
export function drawnCursor(text: Y.Text, cursor: JsonRecord | null) {
  if (!cursor || !resolveSelection(text, cursor)) return null
  const { anchor, head } = cursor
  return { anchor: Y.createRelativePositionFromJSON(anchor), head: Y.createRelativePositionFromJSON(head) }
}

export function placeOf(text: Y.Text, position: unknown): number | null {
  if (!position || !text.doc) return null
  try {
    const place = Y.createAbsolutePositionFromRelativePosition(Y.createRelativePositionFromJSON(position), text.doc)
    return place?.type === text ? place.index : null
  } catch {
    return null
  }
}

const COLLAB_TYPING_MS = 4_000

/** Tells who is typing. Clocks of two computers differ, so a stamp counts from the moment at which it was first seen. */
export class TypingStamps {
  readonly #typingSeen = new Map<string, { readonly stamp: number; readonly seenAt: number }>()

  isTyping(clientId: string, stamp: number, now: number): boolean {
    if (!stamp) {
      this.#typingSeen.delete(clientId)
      return false
    }
    const seen = this.#typingSeen.get(clientId)
    if (seen?.stamp === stamp) return now - seen.seenAt < COLLAB_TYPING_MS
    this.#typingSeen.set(clientId, { stamp, seenAt: now })
    return true
  }

  keepOnly(clientIds: ReadonlySet<string>): void {
    for (const clientId of this.#typingSeen.keys()) if (!clientIds.has(clientId)) this.#typingSeen.delete(clientId)
  }
}
