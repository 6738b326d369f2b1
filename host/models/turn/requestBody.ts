import { isRecord, type JsonRecord } from "../../../common/json.ts"
import { LEAST_OUTPUT_TOKENS } from "../../../common/models/outputLimit.ts"
import { modelFields } from "../../../common/models/providers.ts"
import type { ChatRequest } from "../../../common/models/repairs.ts"
import { messagesFor } from "../../../common/models/toolRound.ts"
import { markAnthropicCaching } from "./cacheMarkers.ts"
import type { TurnRequest } from "./turnRequest.ts"

/** The request of a turn before anybody has refused something in it. Fields without a value are not sent. */
export function chatRequest(request: TurnRequest): ChatRequest {
  const { model, byo } = request
  // Behind the proxy it is the server that knows the provider.
  const messages = byo ? messagesFor(byo, request.messages) : request.messages
  const tools = request.tools?.length ? request.tools : undefined
  const askedCap = numberOf(request.max_completion_tokens)
  const outputCap = askedCap && byo?.reasoning ? Math.max(askedCap, LEAST_OUTPUT_TOKENS) : askedCap
  return {
    ...(byo ? modelFields(byo, model) : { model }),
    messages: /^anthropic\//i.test(model) ? markAnthropicCaching(messages, true) : messages,
    tools,
    tool_choice: tools && "auto",
    stream: true,
    temperature: numberOf(request.temperature),
    reasoning_effort: request.reasoning_effort || undefined,
    max_completion_tokens: outputCap,
    ...(byo
      ? {
          ...(byo.responses && { protocol: "responses" }),
          stream_options: { include_usage: true },
          service_tier: request.service_tier || undefined,
        }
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
