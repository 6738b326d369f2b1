import { isRecord, type JsonRecord, parseJson, recordOf, textOf } from "../common/json.ts"
import { chatEventReader } from "../common/models/chatEvent.ts"
import { explanationIn } from "../common/models/explanation.ts"
import { callPosition, withReasoning } from "../common/models/toolRound.ts"
import type { ToolCall } from "../common/records/models.ts"
import { Stream } from "./http.ts"
import type { Models } from "./models.ts"

export interface Completion {
  readonly text: string
  readonly toolCalls: readonly ToolCall[]
  readonly finishReason: string
  /** 100 to the dollar. Null when nobody knows what the model costs. */
  readonly credits: number | null
}

/** One whole answer of the model that stands behind this server. Fails with the provider's sentence. */
export async function complete(models: Models, body: JsonRecord, signal: AbortSignal): Promise<Completion> {
  const request = { path: "/chat/completions", headers: {}, body: { ...body, stream: true } }
  const reply = await models.chat(request, signal)
  if (!(reply.body instanceof Stream)) throw new Error(refusalText(reply.body, reply.status))
  let text = ""
  let reasoning = ""
  let usage: JsonRecord | null = null
  let finishReason = ""
  const calls: { id: string; name: string; arguments: string; extraContent?: object }[] = []
  const read = chatEventReader()
  for await (const chunk of events(reply.body)) {
    const event = read(chunk)
    if (event.failure) throw new Error(event.failure.message)
    // Some providers send the sum so far with every piece.
    usage = event.usage ?? usage
    text += event.text
    reasoning += event.reasoningContent
    finishReason = event.finishReason || finishReason
    for (const piece of event.calls) {
      const index = callPosition(piece, calls.at(-1), calls.length - 1)
      calls[index] ??= { id: `call_${index}`, name: "", arguments: "" }
      const { name, arguments: text } = recordOf(piece.function)
      calls[index].id = textOf(piece.id) || calls[index].id
      calls[index].name += textOf(name)
      calls[index].arguments += textOf(text)
      if (isRecord(piece.extra_content)) calls[index].extraContent = piece.extra_content
    }
  }
  if (!finishReason) throw new Error("The model's answer broke off.")
  // Half an answer would go on as the whole one: into the next step, or in place of the user's text.
  if (finishReason === "content_filter") throw new Error("The model provider's content filter cut the answer off.")
  const named = calls.filter((call) => call?.name)
  return { text, toolCalls: withReasoning(named, reasoning), finishReason, credits: creditsOf(usage) }
}

function creditsOf(usage: JsonRecord | null): number | null {
  // The server has put the cost into the stream where it is known.
  return typeof usage?.cost === "number" ? usage.cost * 100 : null
}

async function* events({ chunks }: Stream): AsyncGenerator<JsonRecord> {
  const decoder = new TextDecoder()
  let rest = ""
  for await (const chunk of chunks) {
    const lines = (rest + (typeof chunk === "string" ? chunk : decoder.decode(chunk, { stream: true }))).split("\n")
    rest = lines.pop() ?? ""
    for (const line of lines) {
      const data = /^data:(.*)/.exec(line.trim())?.[1]
      const event = data && parseJson(data)
      if (isRecord(event)) yield event
    }
  }
}

function refusalText(body: unknown, status: number): string {
  return (
    explanationIn(typeof body === "string" ? body : JSON.stringify(body)) || `The model provider answered ${status}.`
  )
}
