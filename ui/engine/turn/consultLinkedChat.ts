import { nanoid } from "nanoid"
import { sinceClear } from "../../../common/chats/sinceClear.ts"
import { messageOf } from "../../../common/failure.ts"
import type { Chat } from "../../../common/records/chat.ts"
import { findModel } from "../../models/modelRows.ts"
import { completeOnce, quickComplete } from "../../models/oneShot.ts"
import { changeChat, withoutKey } from "../../state/changes.ts"
import { addHelperCost } from "../../state/chatCost.ts"
import { linkPairKey } from "../../state/links.ts"
import { useAppStore } from "../../state/store.ts"
import type { Turn } from "../../state/turnDrivers.ts"
import { consultedChatSystemPrompt } from "../fences/linkedChats.ts"
import { buildModelHistory } from "../history/modelHistory.ts"
import { withSenders } from "../history/withSenders.ts"
import { modelMessageText } from "../loop/messageSize.ts"

const FALLBACK_MODELS: readonly string[] = ["anthropic/claude-sonnet-4.6", "anthropic/claude-haiku-4.5"]
const TRANSCRIPT_CHARS = 24_000
const CONDENSE_INPUT_CHARS = 60_000
const MAX_CONSULTS = 50

const condensePrompt =
  "You condense an AI chat transcript into a dense briefing that preserves every specific fact, decision, number, file path, name, and conclusion someone would need to answer questions about this conversation. No preamble, no markdown headings."

interface ConsultOutcome {
  readonly ok: boolean
  readonly answer: string
  readonly error?: string
}

/** Asks a linked chat one question. It answers from its own conversation, to which nothing is added. */
export async function consultLinkedChat(turn: Turn, linkedChatId: string, question: string): Promise<ConsultOutcome> {
  const { chats } = useAppStore.getState()
  const linked = chats[linkedChatId]
  if (!linked) return { ok: false, answer: "", error: "That linked chat no longer exists." }
  const askingTitle = chats[turn.chatId]?.title || "a linked chat"
  const pair = linkPairKey(turn.chatId, linkedChatId)
  useAppStore.setState(({ consulting }) => ({ consulting: { ...consulting, [pair]: Date.now() } }))
  let outcome: ConsultOutcome
  try {
    outcome = await askChat(turn, linked, askingTitle, question)
  } finally {
    useAppStore.setState(({ consulting }) => ({ consulting: withoutKey(consulting, pair) }))
  }
  const consult = {
    id: nanoid(8),
    fromChatId: turn.chatId,
    fromChatTitle: askingTitle,
    question,
    answer: outcome.answer || outcome.error || "",
    ok: outcome.ok,
    createdAt: Date.now(),
  }
  useAppStore.setState((state) =>
    changeChat(state, linkedChatId, ({ consults = [] }) => ({ consults: [...consults, consult].slice(-MAX_CONSULTS) })),
  )
  return outcome
}

async function askChat(turn: Turn, linked: Chat, askingTitle: string, question: string): Promise<ConsultOutcome> {
  const title = linked.title || "Untitled chat"
  const user = questionText(linked.title, await briefing(linked), askingTitle, question)
  const system = consultedChatSystemPrompt(title, askingTitle)
  let error = "The linked chat returned no answer."
  for (const model of new Set([modelOf(linked), ...FALLBACK_MODELS])) {
    // A stop answers the running request with what has arrived; it must not start the next one.
    if (turn.isStopped()) break
    if (!model) continue
    try {
      const onCost = (costUsd?: number) => addHelperCost(turn.chatId, costUsd)
      const answer = (await completeOnce({ model, system, user, onCost }, turn.setCancel)).trim()
      if (answer) return { ok: true, answer }
      error = `model "${model}" returned no text`
    } catch (failure) {
      error = messageOf(failure)
    }
  }
  return { ok: false, answer: "", error }
}

function modelOf(linked: Chat): string | undefined {
  const state = useAppStore.getState()
  return findModel(linked.model, { ...state, byoModels: [] })?.orSlug ?? state.models[0]?.id
}

/** The conversation of the linked chat, condensed when it is long. */
async function briefing(chat: Chat): Promise<string> {
  const messages = withSenders(chat, sinceClear(chat.messages))
  const transcript = buildModelHistory(messages, chat.artifacts, { hearing: false })
    .map((message) => `${message.role === "user" ? "User" : "Assistant"}: ${modelMessageText(message)}`)
    .join("\n\n")
  if (transcript.length <= TRANSCRIPT_CHARS) return transcript
  const condensed = await quickComplete(condensePrompt, transcript.slice(0, CONDENSE_INPUT_CHARS)).catch(() => "")
  return condensed || transcript.slice(0, TRANSCRIPT_CHARS)
}

function questionText(title: string, transcript: string, askingTitle: string, question: string): string {
  if (!transcript) {
    return `This chat ("${title}") has no conversation yet. The linked chat "${askingTitle}" asks:

${question}

If you cannot answer it from this chat's (empty) context, say so plainly.`
  }
  return `Here is the full conversation from this chat ("${title}"):

<conversation>
${transcript}
</conversation>

The linked chat "${askingTitle}" asks:

${question}

Answer the question using the conversation above.`
}
