import { isRecord, type JsonRecord, listOf, parseJson, recordOf, textOf } from "../common/json.ts"
import { Stream } from "./http.ts"
import type { Models } from "./models.ts"

export interface ToolCall {
  readonly id: string
  readonly name: string
  /** JSON text. */
  readonly arguments: string
}

export interface Completion {
  readonly text: string
  readonly toolCalls: readonly ToolCall[]
  /** 100 to the dollar, as far as the provider tells. */
  readonly credits: number
}

/** One whole answer of the model that stands behind this server. Fails with the provider's sentence. */
export async function complete(models: Models, body: JsonRecord, signal: AbortSignal): Promise<Completion> {
  const request = { path: "/chat/completions", headers: {}, body: { ...body, stream: true } }
  const reply = await models.chat(request, signal)
  if (!(reply.body instanceof Stream)) throw new Error(refusalText(reply.body, reply.status))
  let text = ""
  let credits = 0
  let isFinished = false
  const calls: { id: string; name: string; arguments: string }[] = []
  for await (const chunk of events(reply.body)) {
    credits += Number(recordOf(chunk.usage).cost ?? 0) * 100
    const choice = recordOf(listOf(chunk.choices)[0])
    const delta = recordOf(choice.delta)
    text += textOf(delta.content)
    if (choice.finish_reason) isFinished = true
    for (const piece of listOf(delta.tool_calls).filter(isRecord)) {
      const index = Number(piece.index ?? 0)
      calls[index] ??= { id: `call_${index}`, name: "", arguments: "" }
      const { name, arguments: text } = recordOf(piece.function)
      calls[index].id = textOf(piece.id) || calls[index].id
      calls[index].name += textOf(name)
      calls[index].arguments += textOf(text)
    }
  }
  if (!isFinished) throw new Error("The model's answer broke off.")
  return { text, toolCalls: calls.filter((call) => call?.name), credits }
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
  const answer = recordOf(typeof body === "string" ? parseJson(body) : body)
  return textOf(answer.detail) || textOf(recordOf(answer.error).message) || `The model provider answered ${status}.`
}
