import { isRecord, type JsonRecord } from "../../../common/json.ts"
import { type Concession, conceding } from "../../../common/models/concessions.ts"
import { LEAST_OUTPUT_TOKENS } from "../../../common/models/outputLimit.ts"
import { messagesFor } from "../../../common/models/toolRound.ts"
import { markAnthropicCaching } from "./cacheMarkers.ts"
import { toResponsesBody } from "./responsesApi.ts"
import type { TurnRequest } from "./turnRequest.ts"

/** What one send of a request asks for. A refusal changes it, and the request is sent again. */
export interface SendOptions {
  readonly responses: boolean
  readonly effort?: string
  readonly tier?: string
  /** The cache marker behind the newest tool results. */
  readonly tailMarker: boolean
  readonly usageOption: boolean
  readonly conceded: readonly Concession[]
}

export const isAnthropicModel = (model: string): boolean => /^anthropic\//i.test(model)

/** Fields without a value are left out when the body is written. */
export function buildBody(request: TurnRequest, send: SendOptions): JsonRecord {
  const { model, byo } = request
  // Behind the proxy it is the server that knows the provider.
  const messages = byo ? messagesFor(byo, request.messages) : request.messages
  const tuned = tunedFields(request, send)
  const { tools } = tuned
  if (send.responses) {
    return toResponsesBody({
      ...tuned,
      model,
      messages,
      service_tier: send.tier,
      reasoningCapable: byo?.reasoning !== false,
    })
  }
  return {
    model,
    messages: isAnthropicModel(model) ? markAnthropicCaching(messages, send.tailMarker) : messages,
    ...tuned,
    tool_choice: tools && "auto",
    stream: true,
    ...(byo ? { service_tier: send.tier } : routerFields(request, tuned.max_completion_tokens)),
  }
}

type TunedFields = {
  readonly tools?: TurnRequest["tools"]
  readonly temperature?: number
  readonly reasoning_effort?: string
  readonly max_completion_tokens?: number
  readonly stream_options?: object
}

/** What an endpoint may refuse, without what it has refused. */
export function tunedFields(request: TurnRequest, send: SendOptions): TunedFields {
  const { byo, tools } = request
  const askedCap = numberOf(request.max_completion_tokens)
  const fields: TunedFields = {
    tools: tools?.length ? tools : undefined,
    temperature: numberOf(request.temperature),
    reasoning_effort: send.effort,
    max_completion_tokens: askedCap && byo?.reasoning ? Math.max(askedCap, LEAST_OUTPUT_TOKENS) : askedCap,
    stream_options: byo && send.usageOption ? { include_usage: true } : undefined,
  }
  return conceding(fields, send.conceded)
}

/** Only the server's proxy knows these; a provider refuses what its schema does not define. */
function routerFields(request: TurnRequest, outputCap: number | undefined): JsonRecord {
  const { provider, plugins, vrel_skills: skills, vrel_route_hint: routeHint } = request
  return {
    provider: isRecord(provider) ? provider : undefined,
    plugins: plugins?.length ? plugins : undefined,
    vrel_skills: Array.isArray(skills) && skills.length > 0 ? skills : undefined,
    vrel_route_hint: routeHint || undefined,
    // The proxy clamps this one, and its own default would win over the cap above.
    max_tokens: outputCap,
  }
}

const numberOf = (value: unknown) => (typeof value === "number" ? value : undefined)
