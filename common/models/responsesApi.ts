import { asText, isRecord, type JsonRecord, listOf, recordOf, textOf } from "../json.ts"
import type { ChatEvent } from "./chatEvent.ts"

// ---- the request ----

/** What a chat-shaped request asks for. Transcripts can be old, so their messages are read field by field. */
interface ResponsesRequest {
  readonly model: string
  readonly messages: readonly unknown[]
  readonly tools?: readonly unknown[]
  readonly reasoning_effort?: string | undefined
  readonly max_completion_tokens?: unknown
  readonly temperature?: unknown
  readonly service_tier?: string | undefined
  /** Null: the thinking is not summed up. */
  readonly reasoning_summary?: null
  readonly reasoningCapable?: boolean
  /** A way of answering that brings tools of its own. Who has them refuses fields that it does not know. */
  readonly preset?: string
}

/** The body of one stateless turn: the provider stores nothing and gets the whole conversation. */
export function toResponsesBody(request: ResponsesRequest): JsonRecord {
  const { instructions, input } = toResponsesInput(request.messages)
  const { preset } = request
  const tools = toResponsesTools(request.tools, preset ? PRESET_TOOLS : [])
  const reasons = request.reasoningCapable !== false
  const effort = request.reasoning_effort
  const summary = request.reasoning_summary === null || preset ? undefined : "auto"
  return {
    model: request.model,
    preset,
    input,
    stream: true,
    store: preset ? undefined : false,
    instructions: instructions || undefined,
    tools,
    tool_choice: tools && !preset ? "auto" : undefined,
    parallel_tool_calls: tools && !preset ? true : undefined,
    reasoning: reasons && (effort || summary) ? { effort, summary } : undefined,
    max_output_tokens: request.max_completion_tokens,
    temperature: reasons || preset ? undefined : request.temperature,
    service_tier: request.service_tier,
  }
}

function toResponsesInput(messages: readonly unknown[]): { instructions: string; input: JsonRecord[] } {
  let instructions = ""
  const input: JsonRecord[] = []
  for (const message of messages) {
    if (!isRecord(message)) continue
    switch (message.role) {
      case "system":
      case "developer": {
        const text = outputText(message.content)
        // There is one field for instructions; a second text would replace the first.
        if (!instructions && input.length === 0) instructions = text
        else input.push({ role: "developer", content: [{ type: "input_text", text }] })
        break
      }
      case "tool":
        input.push({
          type: "function_call_output",
          call_id: textOf(message.tool_call_id),
          output: outputText(message.content),
        })
        break
      case "assistant": {
        const text = outputText(message.content)
        if (text) input.push({ role: "assistant", content: [{ type: "output_text", text }] })
        input.push(...listOf(message.tool_calls).flatMap(functionCall))
        break
      }
      default:
        input.push({ role: "user", content: userParts(message.content) })
    }
  }
  return { instructions, input }
}

/** Its own, and no function may have their names. */
const PRESET_TOOLS = ["web_search", "fetch_url"]

function toResponsesTools(tools: readonly unknown[] | undefined, own: readonly string[]): JsonRecord[] | undefined {
  const functions = listOf(tools).flatMap((tool) => {
    const outer = recordOf(tool)
    const { name, description, parameters } = isRecord(outer.function) ? outer.function : outer
    if (!textOf(name)) return []
    if (own.includes(textOf(name))) return { type: name }
    return {
      type: "function",
      name,
      description: description || undefined,
      parameters: isRecord(parameters) ? parameters : { type: "object", properties: {} },
      // Strict schemas would refuse the many tools that do not require all their fields.
      strict: false,
    }
  })
  return functions.length > 0 ? functions : undefined
}

function functionCall(call: unknown): JsonRecord[] {
  const { id, function: called } = recordOf(call)
  if (!isRecord(called)) return []
  const text = typeof called.arguments === "string" ? called.arguments : JSON.stringify(called.arguments ?? {})
  return [{ type: "function_call", call_id: textOf(id), name: textOf(called.name), arguments: text }]
}

function userParts(content: unknown): JsonRecord[] {
  const parts = Array.isArray(content) ? content.flatMap(userPart) : [{ type: "input_text", text: outputText(content) }]
  return parts.length > 0 ? parts : [{ type: "input_text", text: "" }]
}

function userPart(part: unknown): JsonRecord[] {
  const { type, text, image_url, input_audio } = recordOf(part)
  if (type === "text" && typeof text === "string") return [{ type: "input_text", text }]
  const url = textOf(recordOf(image_url).url)
  if (type === "image_url" && url) return [{ type: "input_image", image_url: url }]
  const { data, format } = recordOf(input_audio)
  if (type === "input_audio" && data) return [{ type: "input_audio", input_audio: { data, format: format || "wav" } }]
  return []
}

/** The text of a message; pictures inside a tool's result do not travel on this protocol. */
function outputText(content: unknown): string {
  if (Array.isArray(content)) return content.map((part) => textOf(recordOf(part).text)).join("")
  return typeof content === "string" ? content : String(content ?? "")
}

// ---- the answer ----

/** Makes the function that reads the events of one Responses stream, in their order. */
export function responsesEventReader(): (event: JsonRecord) => ChatEvent {
  const calls = new Map<string, { readonly index: number; written: string }>()
  let hasThoughts = false

  /** What is new of a call. `whole` repeats all that came of it in pieces. */
  function callPiece(key: string, told: JsonRecord, { delta = "", whole = "" }): JsonRecord {
    // Positions count the tool calls alone; the endpoint's numbering counts its other items too.
    const call = calls.get(key) ?? { index: calls.size, written: "" }
    calls.set(key, call)
    const added = delta || (whole.startsWith(call.written) ? whole.slice(call.written.length) : "")
    call.written += added
    return { index: call.index, id: told.call_id, function: { name: told.name, arguments: added } }
  }

  return (event) => {
    const item = recordOf(event.item)
    const itemKey = textOf(item.id) || textOf(event.item_id) || asText(event.output_index)
    const delta = textOf(event.delta)
    switch (event.type) {
      case "response.output_text.delta":
      case "response.refusal.delta":
        return { ...nothing, text: delta }
      case "response.reasoning_summary_text.delta":
      case "response.reasoning_text.delta":
        hasThoughts = true
        return { ...nothing, thinking: delta }
      case "response.reasoning_summary_part.added":
        // One thinking may be summed up in several parts, each with a heading.
        return { ...nothing, thinking: hasThoughts ? "\n\n" : "" }
      case "response.output_item.added":
        if (item.type !== "function_call") return nothing
        // It may be whole by now.
        return {
          ...nothing,
          calls: [callPiece(itemKey || `item_${calls.size}`, item, { whole: textOf(item.arguments) })],
        }
      case "response.function_call_arguments.delta":
        return { ...nothing, calls: [callPiece(itemKey, event, { delta })] }
      case "response.function_call_arguments.done":
        return { ...nothing, calls: [callPiece(itemKey, event, { whole: textOf(event.arguments) })] }
      case "response.output_item.done":
        if (item.type !== "function_call") return nothing
        return { ...nothing, calls: [callPiece(itemKey, item, { whole: textOf(item.arguments) })] }
      case "response.completed":
      case "response.incomplete": {
        const response = recordOf(event.response)
        const completed = calls.size > 0 ? "tool_calls" : "stop"
        const finishReason = event.type === "response.completed" ? completed : incompleteReason(response)
        return { ...nothing, usage: normalizeUsage(response.usage), finishReason }
      }
      case "response.failed":
      case "response.cancelled":
      case "error":
        return { ...nothing, usage: normalizeUsage(recordOf(event.response).usage), failure: failureIn(event) }
      default:
        return nothing
    }
  }
}

const nothing: ChatEvent = {
  text: "",
  thinking: "",
  notes: {},
  calls: [],
  usage: null,
  finishReason: "",
  failure: null,
}

function incompleteReason(response: JsonRecord): string {
  const reason = textOf(recordOf(response.incomplete_details).reason)
  return reason === "max_output_tokens" ? "length" : reason || "incomplete"
}

function failureIn(event: JsonRecord): ChatEvent["failure"] {
  const sources = [recordOf(event.response).error, event.error, event].map(recordOf)
  const { message, code } = sources.find((source) => textOf(source.message) || textOf(source.code)) ?? {}
  const isPassing = /server_error|rate_limit|overloaded/.test(textOf(code))
  return { status: isPassing ? 500 : 400, message: textOf(message) || textOf(code) || "the model reported a failure" }
}

/** Token usage in the field names of chat completions, which the rest of the application reads. */
function normalizeUsage(usage: unknown): JsonRecord | null {
  if (!isRecord(usage)) return null
  const count = (value: unknown) => (typeof value === "number" ? value : 0)
  const prompt = count(usage.input_tokens)
  const completion = count(usage.output_tokens)
  const reasoning = recordOf(usage.output_tokens_details).reasoning_tokens
  return {
    prompt_tokens: prompt,
    completion_tokens: completion,
    total_tokens: count(usage.total_tokens) || prompt + completion,
    prompt_tokens_details: { cached_tokens: count(recordOf(usage.input_tokens_details).cached_tokens) },
    ...(typeof reasoning === "number" ? { completion_tokens_details: { reasoning_tokens: reasoning } } : {}),
    ...(usage.cost ? { cost: usage.cost } : {}),
  }
}
