import { withoutKey } from "../../../common/models/explanation.ts"
import { BrokenAnswer, HttpError, ReportedFailure } from "../../../common/models/modelErrors.ts"
import { type ChatRequest, KnownRepairs, sendRepaired } from "../../../common/models/repairs.ts"
import type { EngineEvent } from "../../../common/records/models.ts"
import { eventTaker } from "./answerEvents.ts"
import { credentialsOf, postTurn } from "./postTurn.ts"
import { chatRequest } from "./requestBody.ts"
import { type AttemptResult, readAnswer, StreamedAnswer } from "./streamedAnswer.ts"
import type { TurnRequest } from "./turnRequest.ts"

const knownInThisRun = new KnownRepairs()

/**
 * One attempt of a model turn: sends the request, changes in it what a provider refuses before anything was delivered,
 * and reads the answer to its end. Behind the proxy the server does so.
 */
export async function streamOnce(
  turn: TurnRequest,
  onEvent: (event: EngineEvent) => void,
  signal: AbortSignal,
  known = knownInThisRun,
): Promise<AttemptResult> {
  async function send(request: ChatRequest) {
    const reply = await postTurn(turn, request, signal)
    if (reply.kind === "refused") return reply
    if (reply.notice) onEvent({ type: "left_out", notice: reply.notice })
    const answer = new StreamedAnswer(
      onEvent,
      reply.sentAt,
      (text) => withoutKey(text, credentialsOf(turn)),
      turn.byo?.price,
    )
    try {
      const result = await readAnswer(reply.body, answer, eventTaker(request))
      // On the newer protocol a call may end without a name, and cannot be run.
      const toolCalls = request.protocol ? result.toolCalls.filter(({ name }) => name) : result.toolCalls
      return { kind: "answered", result: { ...result, toolCalls } } as const
    } catch (error) {
      const status = refusedInside(error)
      if (!status) throw error
      return { kind: "refused", status, text: (error as Error).message, error: error as Error } as const
    }
  }

  const request = chatRequest(turn)
  const answer = turn.byo ? await sendRepaired(request, turn.byo.base, { known, onRepair }, send) : await send(request)
  if (answer.kind === "refused") throw answer.error
  return answer.result

  function onRepair(before: ChatRequest, after: ChatRequest, text: string, notice: string | undefined): void {
    const { service_tier: tier } = before
    if (notice) onEvent({ type: "left_out", notice })
    if (!tier || tier === after.service_tier) return
    onEvent({ type: "tier_unavailable", tier, fallback: after.service_tier ?? null, detail: text.slice(0, 200) })
  }
}

/** The status of a refusal that came only after the request had been accepted; nothing when there was more. */
function refusedInside(error: unknown): number | undefined {
  if (!(error instanceof BrokenAnswer)) return undefined
  const { failure, arrived } = error
  if (arrived.deliveredChars > 0 || arrived.partialToolCalls || arrived.partialUsage) return undefined
  if (failure instanceof HttpError) return failure.status
  return failure instanceof ReportedFailure && !failure.isPassing ? 400 : undefined
}
