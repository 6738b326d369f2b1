import { type JsonRecord, listOf } from "../common/json.ts"
import { LEAST_OUTPUT_TOKENS } from "../common/models/outputLimit.ts"
import { modelFields } from "../common/models/providers.ts"
import type { ChatRequest } from "../common/models/repairs.ts"
import { messagesFor } from "../common/models/toolRound.ts"
import type { ModelMessage } from "../common/records/models.ts"
import type { ModelSource } from "./modelSource.ts"

/** The application's request in the words of the address that it goes to. */
export function forwardedBody(body: JsonRecord, model: string, source: ModelSource): ChatRequest {
  const { vrel_skills, vrel_route_hint, ...known } = body
  // Only the application and this server write these requests, and a provider refuses what is no message.
  const messages = messagesFor(source.provider ?? {}, listOf(body.messages) as readonly ModelMessage[])
  const named = modelFields(source.provider ?? {}, model)
  const asked: ChatRequest = { ...known, ...named, messages, stream_options: { include_usage: true } }
  if (source.isRouter) return { ...asked, usage: { include: true } }
  // Only a router of models knows these, and others refuse what they don't know.
  const { provider, plugins, max_tokens, ...plain }: ChatRequest = asked
  const isBrief = Number(body.max_completion_tokens) < LEAST_OUTPUT_TOKENS
  return {
    ...(isBrief && { reasoning_effort: "low" }),
    ...plain,
    ...(isBrief && { max_completion_tokens: LEAST_OUTPUT_TOKENS }),
    messages: messages.map(withoutCacheMarker),
  }
}

function withoutCacheMarker(message: ModelMessage): ModelMessage {
  const [part, ...others] = Array.isArray(message.content) ? message.content : []
  return part?.type === "text" && part.cache_control && others.length === 0
    ? { ...message, content: part.text }
    : message
}
