import type * as Y from "yjs"
import type { CollabAuthor } from "./authorship.ts"

/** An edit of somebody else, by its place in the text after it. A deletion ends where it begins. */
export interface LiveEdit {
  readonly from: number
  readonly to: number
  readonly kind: "insert" | "delete"
  readonly author: CollabAuthor | null
  readonly at: number
}

export type EditedPlace = Pick<LiveEdit, "from" | "to" | "kind">

export function editedPlaces(delta: Y.YTextEvent["delta"]): readonly EditedPlace[] {
  const places: EditedPlace[] = []
  let at = 0
  for (const { retain, insert, delete: removed } of delta) {
    if (typeof insert === "string") places.push({ kind: "insert", from: at, to: at + insert.length })
    if (removed !== undefined) places.push({ kind: "delete", from: at, to: at })
    at += retain ?? (typeof insert === "string" ? insert.length : insert === undefined ? 0 : 1)
  }
  return places
}
