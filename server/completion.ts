import { messageOf } from "../common/failure.ts"
import type { JsonRecord } from "../common/json.ts"
import { bringsAnswer, type ChatEvent, chatEventReader, joinedNotes } from "../common/models/chatEvent.ts"
import { eventsIn } from "../common/models/eventLines.ts"
import { explanationIn } from "../common/models/explanation.ts"
import { isMiswrittenCall, writeCallAgain } from "../common/models/miswrittenCall.ts"
import { HttpError, statusOfRefusal } from "../common/models/modelErrors.ts"
import { namedWaitMs } from "../common/models/namedWait.ts"
import { isGatewayDown, isTransientNetError, judgeFailure, sleep } from "../common/models/retryRules.ts"
import { callSorter, growCall } from "../common/models/toolRound.ts"
import { continueCutAnswer, wholeText } from "../common/models/wholeAnswer.ts"
import type { ModelMessage, ProviderNotes, ToolCall } from "../common/records/models.ts"
import { AnswerWait } from "./answerWait.ts"
import { type Reply, Stream } from "./http.ts"
import type { Models } from "./models.ts"
import { Refusal, refuse } from "./refusals.ts"

export interface Completion {
  readonly text: string
  readonly toolCalls: readonly ToolCall[]
  readonly notes: ProviderNotes
  readonly finishReason: string
}

/** Who pays for an answer, and for the tries that it takes. */
export interface Payer {
  /** Fails when nothing more may be spent. */
  check?(): void
  /** Hears what each try has cost, also one that failed: 100 to the dollar, or null when nobody knows. */
  spend(credits: number | null): void
  /**
   * Hears every second why there is no answer yet, and null once that is over. Fails when there is to be no waiting.
   * Without it, a provider that is down is not waited for. `isAway`: longer than in a chat.
   */
  waits?(reason: string | null, isAway: boolean): void
  /** Until when a provider that is away is waited for. Without it, no longer than in a chat. */
  readonly waitsUntil?: number
}

const brokeOff = "The model's answer broke off."

/**
 * One whole answer of the model that stands behind this server. What passes is tried again, as in a chat; what stays
 * fails with the provider's sentence.
 */
export async function complete(
  models: Models,
  question: Question,
  signal: AbortSignal,
  payer: Payer = { spend() {} },
): Promise<Completion> {
  let body = question
  let retries = 0
  let waits = 0
  let gatewayDown = false
  const wait = new AnswerWait((reason) => payer.waits?.(reason, waits > 0))
  const ended = AbortSignal.any([signal, wait.signal])
  try {
    for (;;) {
      let hasBegun = false
      const onEvent = (event: ChatEvent) => {
        hasBegun ||= bringsAnswer(event)
        wait.heard()
      }
      payer.check?.()
      try {
        return await askOnce(models, body, ended, payer, onEvent)
      } catch (thrown) {
        if (ended.aborted) throw thrown
        const error = thrown instanceof Refusal ? new HttpError(thrown.status, thrown.message) : thrown
        const isPatient = payer.waits !== undefined
        const { waitsUntil } = payer
        const turn = { retries, gatewayDown, hasBegun, hasNextModel: false, isPatient, waitsUntil, waits }
        const step = judgeFailure(error, turn)
        if (step.kind !== "retry" && step.kind !== "wait") throw inUsersWords(thrown)
        retries = step.kind === "retry" ? retries + 1 : 0
        if (step.kind === "wait") waits++
        gatewayDown ||= isGatewayDown(error)
        if (isMiswrittenCall(messageOf(error))) {
          const told: ModelMessage = { role: "user", content: writeCallAgain(messageOf(error)) }
          body = { ...question, messages: [...question.messages, told] }
        }
        wait.failed(messageOf(inUsersWords(thrown)))
        await sleep(step.delayMs, ended)
      }
    }
  } catch (error) {
    throw wait.signal.aborted ? wait.signal.reason : error
  } finally {
    wait.over()
  }
}

interface Question extends JsonRecord {
  readonly messages: readonly ModelMessage[]
}

/** One answer to the conversation, continued when the output limit has cut it. */
export async function completeLong<Asked extends Question>(
  question: Asked,
  ask: (question: Asked) => Promise<Completion>,
): Promise<Completion> {
  const first = await ask(question)
  const { text, finishReason } = await continueCutAnswer(first, (more, isBrief) =>
    ask({ ...question, messages: [...question.messages, ...more], ...(isBrief && { reasoning_effort: "low" }) }),
  )
  return { text, finishReason: finishReason ?? "", toolCalls: first.toolCalls, notes: first.notes }
}

/** The text of an answer that somebody works on with. Fails when it is empty or has no end. */
export async function completeWhole(
  models: Models,
  question: Question,
  signal: AbortSignal,
  payer?: Payer,
): Promise<string> {
  const answer = await completeLong(question, (asked) => complete(models, asked, signal, payer))
  try {
    return wholeText(answer)
  } catch (error) {
    throw new Refusal(502, messageOf(error))
  }
}

function inUsersWords(error: unknown): unknown {
  if (error instanceof HttpError) return new Refusal(502, error.detail)
  return !(error instanceof Refusal) && isTransientNetError(error) ? new Refusal(502, brokeOff) : error
}

async function askOnce(
  models: Models,
  body: JsonRecord,
  signal: AbortSignal,
  payer: Payer,
  onEvent: (event: ChatEvent) => void,
): Promise<Completion> {
  const request = { path: "/chat/completions", headers: {}, body: { ...body, stream: true } }
  let text = ""
  let notes: ProviderNotes = {}
  let usage: JsonRecord | null = null
  let finishReason = ""
  const calls: ToolCall[] = []
  const read = chatEventReader()
  const positionOf = callSorter()
  try {
    const reply = await models.chat(request, signal)
    if (!(reply.body instanceof Stream)) throw refusalIn(reply)
    for await (const chunk of eventsIn(reply.body.chunks)) {
      const event = read(chunk)
      // Some providers send the sum so far with every piece.
      usage = event.usage ?? usage
      if (event.failure) throw new HttpError(event.failure.status, event.failure.message)
      onEvent(event)
      text += event.text
      notes = joinedNotes(notes, event.notes)
      finishReason = event.finishReason || finishReason
      for (const piece of event.calls) {
        const index = positionOf(piece)
        calls[index] ??= { id: `call_${index}`, name: "", arguments: "" }
        growCall(calls[index], piece)
      }
    }
  } finally {
    // An answer that was stopped on its way has cost something too, and nobody knows how much.
    if (usage || finishReason || signal.aborted) payer.spend(creditsOf(usage))
  }
  // Not a failure of the provider's: whoever waits for one that is away would pay for each half again.
  if (!finishReason) throw new HttpError(408, brokeOff)
  // Half an answer would go on as the whole one: into the next step, or in place of the user's text.
  if (finishReason === "content_filter") refuse(422, "The model provider's content filter cut the answer off.")
  return { text, toolCalls: calls.filter((call) => call?.name), notes, finishReason }
}

function creditsOf(usage: JsonRecord | null): number | null {
  // The server has put the cost into the stream where it is known.
  return typeof usage?.cost === "number" ? usage.cost * 100 : null
}

function refusalIn({ body, status, headers }: Reply): HttpError {
  const text = typeof body === "string" ? body : JSON.stringify(body)
  const said = explanationIn(text)
  const waitMs = namedWaitMs(headers["retry-after"] ?? null, text)
  return new HttpError(statusOfRefusal(status, text), said || `The model provider answered ${status}.`, waitMs)
}
