import { parseJson } from "../../../common/json.ts"
import type { ChatMessage, TurnTranscript } from "../../../common/records/chat.ts"
import type { ModelMessage } from "../../../common/records/models.ts"
import { getBridge } from "../../bridge.ts"
import { quietly } from "../../state/quietly.ts"
import { isStoredTranscript, sanitizeHistoryForStorage } from "./storedTranscript.ts"

export interface LoadedTranscripts {
  readonly transcripts: ReadonlyMap<string, TurnTranscript>
  /** The texts they were read from: what differs at the end of a turn was changed by it. */
  readonly rawTexts: ReadonlyMap<string, string>
}

/** What was exchanged with a model in the turns that led to these answers, as far as this computer has kept it. */
export async function loadTurnTranscripts(
  chatId: string,
  messages: readonly ChatMessage[],
): Promise<LoadedTranscripts> {
  const ids = messages.filter(({ role, streaming }) => role === "assistant" && !streaming).map(({ id }) => id)
  const stored = ids.length ? await quietly(getBridge()?.chatContext?.get?.(chatId, ids)) : undefined
  const transcripts = new Map<string, TurnTranscript>()
  const rawTexts = new Map<string, string>()
  for (const [id, text] of Object.entries(stored ?? {})) {
    const transcript = parseJson(text)
    if (!isStoredTranscript(transcript)) continue
    transcripts.set(id, transcript)
    rawTexts.set(id, text)
  }
  return { transcripts, rawTexts }
}

/** Keeps the turn's own messages, and the earlier transcripts in which the turn has cleared results. */
export async function saveTurnTranscripts(
  chatId: string,
  messageId: string,
  turnMessages: readonly ModelMessage[],
  { transcripts, rawTexts }: LoadedTranscripts,
): Promise<void> {
  const put = getBridge()?.chatContext?.put
  const cleaned = sanitizeHistoryForStorage(turnMessages)
  const changed = [...transcripts].filter(([id, transcript]) => JSON.stringify(transcript) !== rawTexts.get(id))
  const toStore = [...(cleaned.length ? [[messageId, cleaned] as const] : []), ...changed]
  // Without its transcript an answer is told to the model by its text, so nothing is lost for good.
  await Promise.all(toStore.map(([id, transcript]) => quietly(put?.(chatId, id, transcript))))
}
