import type { JsonRecord } from "../json.ts"
import { type ChatEvent, chatEventReader } from "./chatEvent.ts"
import type { ChatRequest } from "./repairs.ts"
import { responsesEventReader, toResponsesBody } from "./responsesApi.ts"

// A request is written, repaired and answered in the words of chat completions. Here it gets those of its protocol.

export const pathOf = ({ protocol }: ChatRequest): string => `/${protocol ?? "chat/completions"}`

export function bodyOf(request: ChatRequest, reasoningCapable = true): JsonRecord {
  const { protocol, reasoning_summary, ...body } = request
  return protocol ? toResponsesBody({ ...request, reasoningCapable }) : body
}

export const eventReader = ({ protocol }: ChatRequest): ((event: JsonRecord) => ChatEvent) =>
  protocol ? responsesEventReader() : chatEventReader()
