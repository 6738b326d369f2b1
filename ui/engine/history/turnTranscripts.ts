import { parseJson } from "../../../common/json.ts"
import { asObjectText } from "../../../common/models/toolRound.ts"
import type { ChatMessage, TurnTranscript } from "../../../common/records/chat.ts"
import type { ModelMessage } from "../../../common/records/models.ts"
import { getBridge } from "../../bridge.ts"
import { quietly } from "../../state/quietly.ts"
import { transcriptsCopied } from "./copyTranscripts.ts"
import { isStoredTranscript, sanitizeHistoryForStorage } from "./storedTranscript.ts"

export interface LoadedTranscripts {
  readonly transcripts: ReadonlyMap<string, TurnTranscript>
  /** The texts they were read from: what differs at the end of a turn was changed by it. */
  readonly rawTexts: ReadonlyMap<string, string>
}

const RECENT_CHATS = 4

/**
 * The stored texts of the chats that were used last, by answer, "" for a finished one without. Nobody else writes those,
 * so a long chat is read from disk once and not for every turn.
 */
const recent = new Map<string, Map<string, string>>()

/** What was exchanged with a model in the turns that led to these answers, as far as this computer has kept it. */
export async function loadTurnTranscripts(
  chatId: string,
  messages: readonly ChatMessage[],
): Promise<LoadedTranscripts> {
  const answers = messages.filter(({ role }) => role === "assistant")
  const ids = answers.map(({ id }) => id)
  await transcriptsCopied(chatId)
  const texts = await storedTexts(chatId, ids)
  const transcripts = new Map<string, TurnTranscript>()
  const rawTexts = new Map<string, string>()
  for (const id of ids) {
    const text = texts.get(id)
    const transcript = text ? parseJson(text) : null
    if (!text || !isStoredTranscript(transcript)) continue
    // Older versions kept the arguments as the model had written them.
    for (const call of transcript.flatMap((message) => message.tool_calls ?? [])) {
      call.function.arguments = asObjectText(call.function.arguments)
    }
    transcripts.set(id, transcript)
    rawTexts.set(id, text)
  }
  // Another window stores it when it has finished.
  for (const { id, streaming } of answers) if (streaming && !texts.get(id)) recent.get(chatId)?.delete(id)
  return { transcripts, rawTexts }
}

/** Called for a fork as soon as it is made. */
export async function copyTurnTranscripts(
  fromChatId: string,
  toChatId: string,
  newIds: ReadonlyMap<string, string>,
): Promise<void> {
  await transcriptsCopied(fromChatId)
  const texts = await storedTexts(fromChatId, [...newIds.keys()])
  const copied = [...newIds].flatMap(([id, newId]) => {
    const transcript = parseJson(texts.get(id) || "null")
    return isStoredTranscript(transcript) ? [[newId, transcript] as const] : []
  })
  const put = getBridge()?.chatContext?.put
  await Promise.all(copied.map(([id, transcript]) => quietly(put?.(toChatId, id, transcript))))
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
