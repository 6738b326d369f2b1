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

const RECENT_CHATS = 4

/**
 * The stored texts of the chats that were used last, by answer, "" for one without. Nobody else writes them, so a long
 * chat is read from disk once and not for every turn.
 */
const recent = new Map<string, Map<string, string>>()

/** What was exchanged with a model in the turns that led to these answers, as far as this computer has kept it. */
export async function loadTurnTranscripts(
  chatId: string,
  messages: readonly ChatMessage[],
): Promise<LoadedTranscripts> {
  const ids = messages.filter(({ role, streaming }) => role === "assistant" && !streaming).map(({ id }) => id)
  const texts = await storedTexts(chatId, ids)
  const transcripts = new Map<string, TurnTranscript>()
  const rawTexts = new Map<string, string>()
  for (const id of ids) {
    const text = texts.get(id)
    const transcript = text ? parseJson(text) : null
    if (!text || !isStoredTranscript(transcript)) continue
    transcripts.set(id, transcript)
    rawTexts.set(id, text)
  }
  return { transcripts, rawTexts }
}

async function storedTexts(chatId: string, ids: readonly string[]): Promise<ReadonlyMap<string, string>> {
  const texts = recent.get(chatId) ?? new Map<string, string>()
  recent.delete(chatId)
  recent.set(chatId, texts)
  if (recent.size > RECENT_CHATS) recent.delete([...recent.keys()][0]!)
  const missing = ids.filter((id) => !texts.has(id))
  const stored = missing.length ? await quietly(getBridge()?.chatContext?.get?.(chatId, missing)) : {}
  for (const id of stored ? missing : []) texts.set(id, stored?.[id] ?? "")
  return texts
}

/** Keeps the turn's own messages, and the earlier transcripts in which the turn has cleared results. */
export async function saveTurnContext(
  chatId: string,
  messageId: string,
  turnMessages: readonly ModelMessage[],
  { transcripts, rawTexts }: LoadedTranscripts,
): Promise<void> {
  const put = getBridge()?.chatContext?.put
  const cleaned = sanitizeHistoryForStorage(turnMessages)
  const changed = [...transcripts].filter(([id, transcript]) => JSON.stringify(transcript) !== rawTexts.get(id))
  const toStore = [...(cleaned.length ? [[messageId, cleaned] as const] : []), ...changed]
  for (const [id, transcript] of toStore) recent.get(chatId)?.set(id, JSON.stringify(transcript))
  // Without its transcript an answer is told to the model by its text, so nothing is lost for good.
  await Promise.all(toStore.map(([id, transcript]) => quietly(put?.(chatId, id, transcript))))
}
