import { parseJson, recordOf } from "../../../common/json.ts"
import type { QueuedMessage } from "../../../common/records/chat.ts"
import type { UnsentParts } from "./unsentParts.ts"

type ByChat<Value> = Readonly<Record<string, Value>>

const KEY = "pmr.unsentParts"

/**
 * Drafts and waiting messages come back at the next start as the text in the box; this keeps their files and mentions.
 * Of a file only its place is kept: a turn reads it from there.
 */
export function keepForNextStart(inBoxes: ByChat<UnsentParts>, queued: ByChat<readonly QueuedMessage[]>): void {
  const kept = Object.keys({ ...inBoxes, ...queued }).flatMap((chatId) => {
    const parts = [...(queued[chatId] ?? []).map(({ opts }) => opts), inBoxes[chatId]]
    const attachments = parts
      .flatMap((part) => part?.attachments ?? [])
      .map(({ id, name, kind, bytes, path }) => ({
        id,
        name,
        kind,
        bytes,
        ...(path ? { path } : { unreadable: true }),
      }))
    const mentions = [...new Map(parts.flatMap((part) => part?.mentions ?? []).map((one) => [one.ref, one])).values()]
    return attachments.length + mentions.length > 0 ? [[chatId, { attachments, mentions }]] : []
  })
  if (kept.length > 0) localStorage.setItem(KEY, JSON.stringify(Object.fromEntries(kept)))
}

/** Once: what is sent in this run must not come back after a crash. */
export function takeKeptParts(): ByChat<UnsentParts> {
  const kept = recordOf(parseJson(localStorage.getItem(KEY) ?? ""))
  localStorage.removeItem(KEY)
  // Only the function above has written it.
  return kept as ByChat<UnsentParts>
}
