import { fnv1a } from "../hash.ts"
import type { ContentPart, ModelMessage, ToolSchema } from "../records/models.ts"
import { LEAST_OUTPUT_TOKENS } from "./outputLimit.ts"
import type { ChatRequest } from "./repairs.ts"
import { NO_THOUGHTS } from "./toolRound.ts"

// What can be changed in a request that was refused. Each answers the very same request when it changes nothing.

export function without(field: string): (request: ChatRequest) => ChatRequest {
  return (request) => {
    if (request[field] === undefined) return request
    const { [field]: _, ...others } = request
    return others as ChatRequest
  }
}

export const inField =
  (field: string, refused: string, instead: string) =>
  (request: ChatRequest): ChatRequest =>
    request[field] === refused ? { ...request, [field]: instead } : request

/** Without these it would be another question, or none. The effort and the tools have repairs of their own. */
const NEEDED = /^(model|messages|tools|stream|provider|plugins|usage|protocol|reasoning_.*)$/

export function withoutNamedField(request: ChatRequest, refusal: string): ChatRequest {
  const named = Object.keys(request).find(
    (field) => request[field] !== undefined && !NEEDED.test(field) && names(refusal, field),
  )
  return named ? without(named)(request) : request
}

const names = (text: string, word: string) => new RegExp(`(?<![\\w-])${word}(?![\\w-])`).test(text)

export const withOlderLimit = (request: ChatRequest): ChatRequest =>
  request.max_completion_tokens === undefined
    ? request
    : { ...without("max_completion_tokens")(request), max_tokens: request.max_completion_tokens }

/** A router reckons with the longest answer that the model can give, unless there is a limit. */
export function withAffordableLimit(request: ChatRequest, refusal: string): ChatRequest {
  const limit = Number(/can only afford (\d+)/i.exec(refusal)?.[1])
  return limit >= LEAST_OUTPUT_TOKENS && limit !== request.max_tokens
    ? { ...without("max_completion_tokens")(request), max_tokens: limit }
    : request
}

// ---- tools ----

const withTools = (request: ChatRequest, tools: readonly ToolSchema[]): ChatRequest =>
  tools.length ? { ...request, tools } : withoutTools(request)

export function withoutTools(request: ChatRequest): ChatRequest {
  const { tools, tool_choice, parallel_tool_calls, messages, ...others } = request
  if (!tools?.length && !messages.some(({ role }) => role === "tool")) return request
  return { ...others, messages: inWords(messages) } as ChatRequest
}

const MERE_TALK =
  "No tools can be used in this conversation, whatever is said above. Answer in words, and say so when a task needs a tool."

/** The rounds of tools as part of the answers that they led to. Models without tools take turns with the user alone. */
function inWords(messages: readonly ModelMessage[]): ModelMessage[] {
  const told: ModelMessage[] = []
  for (const message of messages) {
    const { role, content, tool_calls: calls = [] } = message
    const last = told.at(-1)
    const called = calls.map((call) => `[I called ${call.function.name} with ${call.function.arguments}]`)
    const text = role === "tool" ? `[It answered: ${content}]` : [content, ...called].filter(Boolean).join("\n")
    const speaker = role === "tool" ? "assistant" : role
    if (role === "system" && !last) told.push({ role, content: `${content}\n\n${MERE_TALK}` })
    else if (Array.isArray(content)) told.push(message)
    else if (last?.role === speaker && !Array.isArray(last.content)) last.content = `${last.content}\n\n${text}`
    else told.push({ role: speaker, content: text })
  }
  return told
}

export function withoutNamedTools(request: ChatRequest, refusal: string): ChatRequest {
  const { tools = [] } = request
  const left = tools.filter((tool) => !names(refusal, tool.function.name))
  return left.length < tools.length ? withTools(request, left) : request
}

/** The name of a tool of which a refusal tells the place alone. In the next request another one may stand there. */
export function toolInPlace({ tools = [] }: ChatRequest, refusal: string): string {
  const place = /function_declarations\[(\d+)/.exec(refusal) ?? /\btools[[.](\d+)/.exec(refusal)
  return (place && tools[Number(place[1])]?.function.name) || ""
}

const SHORT_DESCRIPTION = 1024

export function withShortDescriptions(request: ChatRequest): ChatRequest {
  const tools = request.tools?.map((tool) => {
    const description = tool.function.description.slice(0, SHORT_DESCRIPTION)
    return { ...tool, function: { ...tool.function, description } }
  })
  const isShorter = tools?.some((tool, at) => tool.function.description !== request.tools![at]!.function.description)
  return isShorter ? { ...request, tools } : request
}

// ---- messages ----

function withMessages(
  request: ChatRequest,
  change: (message: ModelMessage, index: number) => ModelMessage,
): ChatRequest {
  const messages = request.messages.map(change)
  return messages.some((message, at) => message !== request.messages[at]) ? { ...request, messages } : request
}

export const withThoughts = (request: ChatRequest): ChatRequest =>
  withMessages(request, (message) =>
    message.role !== "assistant" || message.reasoning_content || message.reasoning_details
      ? message
      : { ...message, reasoning_content: NO_THOUGHTS },
  )

export function withoutOlderDetails(request: ChatRequest): ChatRequest {
  const newest = request.messages.findLastIndex(({ role }) => role === "user")
  return withMessages(request, (message, at) => {
    const { reasoning_details: details, ...others } = message
    return details && at < newest ? others : message
  })
}

const UNSEEN = "[A picture was here. This model cannot be shown it. Say so, or read what is in it with a tool.]"

export const withoutPictures = (request: ChatRequest): ChatRequest => leaveOut(request, () => true)

/** Leaves out the only picture of a request that was refused. Null for several: nobody says which one it was. */
export function withoutPictureOf(refused: ChatRequest): ((request: ChatRequest) => ChatRequest) | null {
  const [only, ...others] = picturesIn(refused).map(markOf)
  if (others.length > 0) return null
  const isRefused = (url: string) => markOf(url) === only
  return (request) => (picturesIn(request).some(isRefused) ? leaveOut(request, isRefused) : request)
}

const picturesIn = ({ messages }: ChatRequest): readonly string[] =>
  messages.flatMap(({ content }) =>
    Array.isArray(content) ? content.flatMap((part) => (part.type === "image_url" ? part.image_url.url : [])) : [],
  )

/** Pictures are large, and differ in their length or their end. */
const markOf = (url: string): string => `${url.length} ${fnv1a(url.slice(-200))}`

const leaveOut = (request: ChatRequest, isMeant: (url: string) => boolean): ChatRequest =>
  withMessages(request, (message) => {
    if (!Array.isArray(message.content)) return message
    const parts = message.content.map(
      (part): ContentPart =>
        part.type === "image_url" && isMeant(part.image_url.url) ? { type: "text", text: UNSEEN } : part,
    )
    // Who takes no pictures may take no list either.
    const texts = parts.flatMap((part) => (part.type === "text" ? [part.text] : []))
    return { ...message, content: texts.length === parts.length ? texts.join("\n\n") : parts }
  })

/** The markers behind the system prompt and the user's message stay. */
export const withoutTailMarker = (request: ChatRequest): ChatRequest =>
  withMessages(request, (message) => {
    const [part] = Array.isArray(message.content) ? message.content : []
    return part?.type === "text" && part.cache_control && message.role !== "system" && message.role !== "user"
      ? { ...message, content: part.text }
      : message
  })
