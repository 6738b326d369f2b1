import { isRecord, type JsonRecord } from "../../../common/json.ts"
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
}

export const isAnthropicModel = (model: string): boolean => /^anthropic\//i.test(model)

/** Fields without a value are left out when the body is written. */
export function buildBody(request: TurnRequest, send: SendOptions): JsonRecord {
  const { model, byo } = request
  // Behind the proxy it is the server that knows the provider.
  const messages = byo ? messagesFor(byo.wantsBack, request.messages) : request.messages
  const tools = request.tools?.length ? request.tools : undefined
  const askedCap = numberOf(request.max_completion_tokens)
  const outputCap = askedCap && byo?.reasoning ? Math.max(askedCap, LEAST_OUTPUT_TOKENS) : askedCap
  const temperature = numberOf(request.temperature)
  if (send.responses) {
    return toResponsesBody({
      model,
      messages,
      tools,
      reasoning_effort: send.effort,
      max_completion_tokens: outputCap,
      temperature,
      service_tier: send.tier,
      reasoningCapable: byo?.reasoning !== false,
    })
  }
  return {
    model,
    messages: isAnthropicModel(model) ? markAnthropicCaching(messages, send.tailMarker) : messages,
    tools,
    tool_choice: tools && "auto",
    stream: true,
    temperature,
    reasoning_effort: send.effort,
    max_completion_tokens: outputCap,
    ...(byo
      ? { stream_options: send.usageOption ? { include_usage: true } : undefined, service_tier: send.tier }
      : routerFields(request, outputCap)),
  }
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
