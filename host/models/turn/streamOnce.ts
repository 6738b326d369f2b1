import { withoutKey } from "../../../common/models/explanation.ts"
import { AuthError, BrokenAnswer, HttpError, ReportedFailure } from "../../../common/models/modelErrors.ts"
import type { EngineEvent } from "../../../common/records/models.ts"
import { chatEventTaker } from "./chatStream.ts"
import { type Accepted, credentialsOf, postTurn, type Refusal } from "./postTurn.ts"
import { nextTier, noRefusals, type RefusedParameters } from "./refusedParameters.ts"
import { namesTier, type Repair, repairs } from "./repairs.ts"
import { isAnthropicModel, type SendOptions } from "./requestBody.ts"
import { readResponsesStream } from "./responsesApi.ts"
import { type AttemptResult, readAnswer, StreamedAnswer } from "./streamedAnswer.ts"
import type { TurnRequest } from "./turnRequest.ts"

const refusedInThisRun = noRefusals()

/**
 * One attempt of a model turn: sends the request, repairs what the endpoint refuses for a known reason before anything
 * was delivered, and reads the answer to its end.
 */
export async function streamOnce(
  request: TurnRequest,
  onEvent: (event: EngineEvent) => void,
  signal: AbortSignal,
  refused: RefusedParameters = refusedInThisRun,
): Promise<AttemptResult> {
  let send = firstSend(request, refused)
  let answer = await postTurn(request, send, signal)

  function dropTier(tier: string, detail: string): SendOptions {
    refused.serviceTierRejected.add(tier)
    const fallback = nextTier(tier, refused.serviceTierRejected)
    onEvent({ type: "tier_unavailable", tier, fallback: fallback ?? null, detail })
    return { ...send, tier: fallback }
  }

  async function repairWith(repair: Repair): Promise<void> {
    while (answer.kind === "refused") {
      const next = repair.change(answer, send, { request, refused, dropTier })
      if (!next) return
      send = next
      answer = await postTurn(request, send, signal)
      if (!repair.repeats) return
    }
  }

  const hadTailMarker = send.tailMarker
  for (const repair of repairs) await repairWith(repair)
  if (answer.kind === "accepted") {
    if (hadTailMarker && !send.tailMarker) refused.tailMarkerRejected = true
    refused.conceded.keep(addressed(request), send.conceded)
  }

  for (;;) {
    if (answer.kind === "refused") throw refusalError(answer, request)
    try {
      return await read(answer, send, request, onEvent)
    } catch (error) {
      // An endpoint may accept a request and refuse its service tier only inside the stream.
      if (!send.tier || !isTierFailure(error)) throw error
      send = dropTier(send.tier, error.message)
      answer = await postTurn(request, send, signal)
    }
  }
}

function firstSend(request: TurnRequest, refused: RefusedParameters): SendOptions {
  const asked = request.byo ? request.service_tier || undefined : undefined
  return {
    responses: request.byo?.responses === true,
    effort: request.reasoning_effort || undefined,
    tier: asked && refused.serviceTierRejected.has(asked) ? nextTier(asked, refused.serviceTierRejected) : asked,
    tailMarker: isAnthropicModel(request.model) && !refused.tailMarkerRejected,
    usageOption: !refused.streamOptionsRejected,
    conceded: request.byo ? refused.conceded.of(addressed(request)) : [],
  }
}

/** The same model may take more at another address. */
const addressed = (request: TurnRequest) => ({ ...request, model: `${request.byo?.base} ${request.model}` })

async function read(
  { body, sentAt }: Accepted,
  { responses }: SendOptions,
  request: TurnRequest,
  onEvent: (event: EngineEvent) => void,
): Promise<AttemptResult> {
  const answer = new StreamedAnswer(
    onEvent,
    sentAt,
    (text) => withoutKey(text, credentialsOf(request)),
    request.byo?.price,
  )
  return responses ? readResponsesStream(body, answer) : readAnswer(body, answer, chatEventTaker())
}

function refusalError({ status, detail, retryAfterMs }: Refusal, request: TurnRequest): Error {
  if (status !== 401) return new HttpError(status, detail, retryAfterMs)
  if (!request.byo) return new AuthError()
  return new Error("That provider rejected this API key. Check it in Settings → Connections → Model providers.")
}

function isTierFailure(error: unknown): error is BrokenAnswer {
  if (!(error instanceof BrokenAnswer && error.failure instanceof ReportedFailure)) return false
  return error.arrived.deliveredChars === 0 && !error.arrived.partialToolCalls && namesTier(error.message)
}
