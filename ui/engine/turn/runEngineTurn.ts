import { nanoid } from "nanoid"
import { parseByoModelId } from "../../../common/models/byoModelId.ts"
import type { AutoRoute, ChatMessage } from "../../../common/records/chat.ts"
import { isAutoModel } from "../../models/autoRouter.ts"
import { changeChat } from "../../state/changes.ts"
import { useAppStore } from "../../state/store.ts"
import { noteOwnAnswer, type Turn } from "../../state/turnDrivers.ts"
import { chatInTurn, clearDeepDive } from "../../state/turns.ts"
import { autoTitleChat } from "../chatTitles.ts"
import { slashCommandOf } from "../history/contextCommands.ts"
import { type Pass, runPass } from "./enginePass.ts"
import type { FollowUp } from "./followUps.ts"
import { openReply } from "./reply.ts"
import { showAsCode, stillWithheld, type WithheldArtifact } from "./showArtifacts.ts"
import { answerSlashCommand } from "./slashCommands.ts"
import { routeTurn } from "./turnRoute.ts"

/** Answers one message of a chat: with the built-in engine's commands, or with a model and its tools. */
export async function runEngineTurn(turn: Turn): Promise<void> {
  const { chatId, messageId, text } = turn
  const chat = useAppStore.getState().chats[chatId]
  if (!chat) return
  const reply = openReply(chatId, messageId)
  const command = slashCommandOf(text)
  if (command) return answerSlashCommand(command, chat, reply, turn)
  if (!parseByoModelId(chat.model)) await learnServerModels()
  const route = isAutoModel(chat.model) ? await routeTurn(chatInTurn(chat, turn), text, reply) : undefined
  if (turn.isStopped()) return

  const { succeeded, wasCharged } = await runPasses(turn, route)
  const isReplaced = turn.isStopped() && useAppStore.getState().streaming[chatId]
  turn.end()
  if (succeeded && !isReplaced) clearDeepDive(turn, useAppStore.setState)
  void autoTitleChat(chatId)
  if (wasCharged) void useAppStore.getState().refreshAccount()
}

/** Who answers has to be known before the prompt is written. The server, or its provider, may have been away so far. */
async function learnServerModels(): Promise<void> {
  const { serverHasModels, standIns, refreshServerOffers } = useAppStore.getState()
  if (!serverHasModels || standIns?.models.length === 0) await refreshServerOffers()
}

/** The user's message, and whatever the engine has to tell the model after it. */
async function runPasses(turn: Turn, route: AutoRoute | undefined) {
  let pass: Pass | null = {
    messageId: turn.messageId,
    text: turn.text,
    route,
    rounds: { _artifactFixRound: 0, _fenceRound: 0 },
  }
  let succeeded = false
  let wasCharged = false
  let withheld: readonly WithheldArtifact[] = []
  while (pass) {
    const { next, ...outcome } = await runPass(turn, pass)
    withheld = stillWithheld(withheld, outcome.artifacts)
    wasCharged ||= outcome.wasCharged
    if (pass.messageId === turn.messageId) succeeded = !outcome.failed
    if (!next || turn.isStopped()) pass = null
    else if ("retryAfter" in next) pass = { ...pass, ...next }
    else pass = addFollowUp(turn.chatId, pass, next.followUp)
  }
  showAsCode(turn.chatId, withheld)
  return { succeeded, wasCharged }
}

/** Puts the engine's own message and an empty answer to it into the chat. */
function addFollowUp(chatId: string, pass: Pass, { text, rounds }: FollowUp): Pass {
  const createdAt = Date.now()
  const messageId = nanoid(8)
  noteOwnAnswer(messageId)
  const note: ChatMessage = {
    id: nanoid(8),
    role: "user",
    protocol: true,
    segments: [{ kind: "text", text }],
    createdAt,
  }
  useAppStore.setState((state) =>
    changeChat(state, chatId, ({ messages, model }) => ({
      messages: [
        ...messages,
        note,
        { id: messageId, role: "assistant", segments: [], createdAt, madeHere: true, streaming: true, model },
      ],
    })),
  )
  // The new answer follows the one before in the chat, so what was done for that one needs no telling.
  return { ...pass, ...(pass.retryAfter !== undefined && { retryAfter: "" }), messageId, text, rounds }
}
