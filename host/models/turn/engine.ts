import { messageOf } from "../../../common/failure.ts"
import { isMiswrittenCall, writeCallAgain } from "../../../common/models/miswrittenCall.ts"
import { AuthError, BrokenAnswer } from "../../../common/models/modelErrors.ts"
import { isGatewayDown, judgeFailure, shortReason, sleep } from "../../../common/models/retryRules.ts"
import type { CompletionResult, EngineEvent, ModelMessage, RawUsage } from "../../../common/records/models.ts"
import { engineLog } from "./engineLog.ts"
import type { AttemptResult } from "./streamedAnswer.ts"
import { streamOnce } from "./streamOnce.ts"
import type { TurnRequest } from "./turnRequest.ts"
import { mergeUsage } from "./usage.ts"

export const RESUME_INSTRUCTION = "Continue exactly where you left off — do not repeat any text you already wrote."
export const RESUME_INSTRUCTION_TOOLS = `${RESUME_INSTRUCTION} Your response was interrupted while you were issuing tool call(s): issue the complete, intended tool call(s) now.`

export interface CompletionHooks {
  /** Answers the new access token, or null when there is none. */
  readonly refreshAccessToken?: () => Promise<string | null>
  /** Waits until the server can be asked. After a break it may be another one, at another address. */
  readonly serverAddress?: () => Promise<string>
  readonly wait?: typeof sleep
}

/**
 * One model turn to its end: retries what passes, continues an answer that broke off, moves on to the next model when
 * one is down. Text that was delivered is never taken back; every further request carries it as the answer's beginning.
 */
export async function streamCompletion(
  request: TurnRequest,
  onEvent: (event: EngineEvent) => void,
  signal: AbortSignal,
  { refreshAccessToken, serverAddress, wait = sleep }: CompletionHooks = {},
): Promise<CompletionResult> {
  const models = modelChain(request)
  let position = 0
  let retries = 0
  let { accessToken, apiBase } = request
  let isTokenNew = false
  let gatewayDown = false
  let waits = 0
  let toolCallCut = false
  let callNote = ""
  let delivered = ""
  let reasoningChars = 0
  let usage: RawUsage | null = null
  let genMs = 0

  function deliver(event: EngineEvent): void {
    if (event.type === "text") delivered += event.text
    if (event.type === "reasoning") reasoningChars += event.text.length
    onEvent(event)
  }

  function finished(model: string, answer: AttemptResult, resumed: boolean): CompletionResult {
    const content = delivered || answer.content
    engineLog({
      ev: "done",
      model,
      finishReason: answer.finishReason,
      contentChars: content.length,
      toolCalls: answer.toolCalls.length,
      reasoningChars,
      outTokens: answer.usage?.completion_tokens ?? null,
      retries,
      resumed,
    })
    genMs += answer.genMs ?? 0
    return {
      content,
      toolCalls: answer.toolCalls,
      notes: answer.notes,
      finishReason: answer.finishReason,
      usage: mergeUsage(usage, answer.usage),
      modelUsed: model,
      ...(genMs > 0 ? { genMs } : {}),
      ...(answer.ttftMs === undefined ? {} : { ttftMs: answer.ttftMs }),
      reasoningChars,
    }
  }

  for (;;) {
    const model = models[position] ?? request.model
    const next = models[position + 1]
    const resumed = delivered !== ""
    let error: unknown
    try {
      const resume = toolCallCut ? RESUME_INSTRUCTION_TOOLS : RESUME_INSTRUCTION
      const told = [resumed && resume, callNote].filter(Boolean).join(" ")
      const messages = told ? resumeMessages(request.messages, delivered, told) : request.messages
      const answer = await streamOnce({ ...request, model, messages, accessToken, apiBase }, deliver, signal)
      return finished(model, answer, resumed)
    } catch (thrown) {
      error = thrown
    }

    const hasBegun = error instanceof BrokenAnswer && error.arrived.hasBegun
    const isCounted = error instanceof BrokenAnswer && error.arrived.partialUsage !== null
    if (signal.aborted && !isCounted) onEvent({ type: "uncounted" })
    if (error instanceof BrokenAnswer) {
      const { arrived, failure } = error
      usage = mergeUsage(usage, arrived.partialUsage)
      if (usage) onEvent({ type: "spent", usage })
      genMs += arrived.genMs
      toolCallCut ||= arrived.partialToolCalls
      error = failure
    }
    if (signal.aborted) throw error
    const reason = shortReason(error)
    engineLog({
      ev: "attempt-error",
      model,
      reason,
      msg: messageOf(error).slice(0, 200),
      deliveredChars: delivered.length,
      retries,
    })

    if (error instanceof AuthError) {
      const token = isTokenNew ? null : await refreshAccessToken?.().catch(() => null)
      isTokenNew = true
      if (!token) throw error
      accessToken = token
      continue
    }
    // It was taken. One that waits for its provider outlives several.
    isTokenNew = false

    const { waitsUntil } = request
    const hasNextModel = next !== undefined
    const turn = { retries, gatewayDown, hasBegun, hasNextModel, isPatient: true, waitsUntil, waits }
    const step = judgeFailure(error, turn)
    switch (step.kind) {
      case "retry": {
        const { delayMs, maxAttempts } = step
        retries++
        gatewayDown ||= isGatewayDown(error)
        if (isMiswrittenCall(messageOf(error))) callNote = writeCallAgain(messageOf(error))
        onEvent({ type: "retry", attempt: retries, maxAttempts, delayMs, model, reason })
        await wait(delayMs, signal)
        // A server that cannot start now may be there at the next try.
        apiBase = (await serverAddress?.().catch(() => undefined)) ?? apiBase
        break
      }
      case "wait":
        waits++
        retries = 0
        onEvent({ type: "away", delayMs: step.delayMs })
        await wait(step.delayMs, signal)
        apiBase = (await serverAddress?.().catch(() => undefined)) ?? apiBase
        break
      case "failOver":
        onEvent({ type: "fallback", from: model, to: next ?? model, reason })
        position++
        retries = 0
        break
      case "fail":
        engineLog({ ev: step.ev, model, reason, ...(step.ev === "exhausted" && { deliveredChars: delivered.length }) })
        throw error
    }
  }
}

const modelChain = ({ model, fallbackModels = [] }: TurnRequest) => [
  model,
  ...fallbackModels.filter((fallback) => fallback && fallback !== model),
]

const resumeMessages = (messages: readonly ModelMessage[], delivered: string, told: string): ModelMessage[] => [
  ...messages,
  ...(delivered ? [{ role: "assistant" as const, content: delivered }] : []),
  { role: "user", content: told },
]
