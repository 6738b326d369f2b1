import type { InspectMark } from "../../../common/documents/inspectMessages.ts"
import type { LiveEdit } from "../../collab/session/liveEdits.ts"
import type { CollabPeer } from "../../collab/session/presence.ts"

/** How long an edit of somebody else stays marked. */
export const RECENT_EDIT_MS = 1_800
const MAX_RECENT_EDITS = 6

export interface RecentEdit {
  readonly at: number
  /** Lines of the source, from 0; the second one is not included. */
  readonly line0: number
  readonly line1: number
  readonly name: string
  readonly color: string
  readonly who: string
}

function lineOfOffset(text: string, offset: number): number {
  return text.slice(0, Math.max(0, offset)).split("\n").length - 1
}

/** Adds what has just arrived. An edit that touches the last one of the same person widens that one. */
export function withLiveEdits(
  recent: readonly RecentEdit[],
  edits: readonly LiveEdit[],
  text: string,
  now: number,
): readonly RecentEdit[] {
  const list = [...stillRecent(recent, now)]
  for (const { from, to, author } of edits) {
    const edit: RecentEdit = {
      at: now,
      line0: lineOfOffset(text, from),
      line1: lineOfOffset(text, Math.max(to, from + 1)) + 1,
      name: author?.name || "Someone",
      color: author?.color || "#94a3b8",
      who: String(author?.userId ?? author?.email ?? author?.clientID ?? "someone"),
    }
    const index = list.findIndex(
      ({ who, line0, line1 }) => who === edit.who && edit.line0 <= line1 && line0 <= edit.line1,
    )
    const before = list[index]
    if (!before) list.push(edit)
    else {
      const [line0, line1] = [Math.min(before.line0, edit.line0), Math.max(before.line1, edit.line1)]
      list[index] = { ...before, line0, line1, at: now }
    }
  }
  return list.slice(-MAX_RECENT_EDITS)
}

/** The same list when nothing has to go. */
export function stillRecent(recent: readonly RecentEdit[], now: number): readonly RecentEdit[] {
  const kept = recent.filter(({ at }) => now - at < RECENT_EDIT_MS)
  return kept.length === recent.length ? recent : kept
}

/** Where the others are, and what they have just changed. */
export function marksOf(
  peers: readonly CollabPeer[],
  recent: readonly RecentEdit[],
  text: string,
  now: number,
): InspectMark[] {
  const places = peers.flatMap(({ name, color, section, hover, selection }): InspectMark[] => {
    if (section) return [{ kind: "peer", name, color, path: section.path }]
    if (hover) return [{ kind: "hover", name, color, path: hover.path }]
    if (!selection || selection.to <= selection.from) return []
    const lines = { line0: lineOfOffset(text, selection.from), line1: lineOfOffset(text, selection.to) + 1 }
    return [{ kind: "peer", name, color, ...lines }]
  })
  const edits = stillRecent(recent, now).map(
    ({ name, color, line0, line1, at }): InspectMark => ({
      kind: "edit",
      name: `${name} edited this`,
      color,
      line0,
      line1,
      ttl: RECENT_EDIT_MS,
      age: now - at,
    }),
  )
  return [...places, ...edits]
}
