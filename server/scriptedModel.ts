import { setTimeout as wait } from "node:timers/promises"
import { isRecord } from "../common/json.ts"
import { newId } from "./database.ts"
import { eventStream, Reply } from "./http.ts"

/** One answer of the model. The first turn whose `when` fits a request answers it, and is then used up. */
export interface ScriptTurn {
  /**
   * Each text must be contained: in the last user message, in the system message, in the model's id, in the tool
   * results since the model last spoke. Without `when` the turn fits every request that offers tools.
   */
  readonly when?: { readonly user?: string; readonly system?: string; readonly model?: string; readonly tool?: string }
  /** Stays after use. */
  readonly repeat?: true
  readonly steps: readonly ScriptStep[]
}

export type ScriptStep =
  | { readonly text: string; readonly pieces?: number }
  | { readonly thinking: string }
  /** `cutArgs`: the arguments stop half-way. */
  | { readonly call: string; readonly args: unknown; readonly id?: string; readonly cutArgs?: true }
  | { readonly usage: ScriptUsage }
  | { readonly waitMs: number }
  | { readonly finish: string }
  /** Ends without a finish reason, or breaks the connection. */
  | { readonly cut: "end" | "drop" }
  /** Only as the first step. */
  | { readonly refuse: number; readonly detail: string; readonly retryAfter?: number }
  /** A failure event inside the stream, which only the Responses protocol has. */
  | { readonly fail: string }

interface ScriptUsage {
  readonly input?: number
  readonly output?: number
  readonly cached?: number
  readonly reasoning?: number
  readonly cost?: number
}

/** What the model was sent; keys and tokens are left out. */
export interface ModelRequest {
  readonly path: string
  readonly headers: Readonly<Record<string, string>>
  readonly body: Readonly<Record<string, unknown>>
}

export type Protocol = "chat" | "responses"

export class ScriptedModel {
  readonly #turns: ScriptTurn[]
  readonly requests: ModelRequest[] = []

  constructor(turns: readonly ScriptTurn[]) {
    this.#turns = [...turns]
  }

  answer(protocol: Protocol, request: ModelRequest, signal: AbortSignal): Reply {
    this.requests.push(request)
    const asked = readQuestion(protocol, request.body)
    const turn = this.#turns.find((candidate) => fits(candidate, asked))
    if (!turn && asked.offersTools) return refusal(protocol, 400, "The script has no turn for this request.")
    if (turn && !turn.repeat) this.#turns.splice(this.#turns.indexOf(turn), 1)
    const steps = turn?.steps ?? [{ text: "Scripted answer" }]
    const first = steps[0]
    if (first && "refuse" in first) return refusal(protocol, first.refuse, first.detail, first.retryAfter)
    return eventStream(play(steps, protocol === "chat" ? new ChatEvents(asked.model) : new ResponseEvents(), signal))
  }
}

// ---- choosing a turn ----

interface Question {
  readonly model: string
  readonly user: string
  readonly system: string
  readonly tool: string
  readonly offersTools: boolean
}

function fits({ when }: ScriptTurn, asked: Question): boolean {
  if (!when) return asked.offersTools
  return (["user", "system", "model", "tool"] as const).every((place) => asked[place].includes(when[place] ?? ""))
}

function readQuestion(protocol: Protocol, body: Readonly<Record<string, unknown>>): Question {
  const items = records(protocol === "chat" ? body.messages : body.input).map(readItem)
  const sinceAnswer = items.slice(items.findLastIndex((item) => item.from === "assistant") + 1)
  const texts = (list: typeof items, from: string) => list.filter((item) => item.from === from).map((item) => item.text)
  return {
    model: String(body.model ?? ""),
    user: texts(items, "user").at(-1) ?? "",
    system: [String(body.instructions ?? ""), ...texts(items, "system")].join("\n"),
    tool: texts(sinceAnswer, "tool").join("\n"),
    offersTools: records(body.tools).length > 0,
  }
}

/** A message of the one protocol or an input item of the other. */
function readItem(item: Readonly<Record<string, unknown>>): { from: string; text: string } {
  if (item.type === "function_call_output") return { from: "tool", text: plainText(item.output) }
  if (item.type === "function_call") return { from: "assistant", text: "" }
  return { from: item.role === "developer" ? "system" : String(item.role), text: plainText(item.content) }
}

const plainText = (content: unknown): string =>
  typeof content === "string"
    ? content
    : records(content)
        .map((part) => String(part.text ?? ""))
        .join("")

const records = (value: unknown): Readonly<Record<string, unknown>>[] =>
  Array.isArray(value) ? value.filter(isRecord) : []

// ---- speaking ----

/** One protocol's words for the steps. Each function answers the texts to send. */
interface Events {
  text(piece: string): string
  thinking(piece: string): string
  call(id: string, name: string, argumentPieces: readonly string[]): string
  end(finish: string, usage: Required<ScriptUsage>): string
  fail(message: string): string
}

async function* play(steps: readonly ScriptStep[], events: Events, signal: AbortSignal): AsyncGenerator<string> {
  let usage = { input: 100, output: 20, cached: 0, reasoning: 0, cost: 0.001 }
  let finish = ""
  for (const step of steps) {
    if ("text" in step) {
      for (const piece of inPieces(step.text, step.pieces ?? 3)) yield events.text(piece)
    } else if ("thinking" in step) {
      for (const piece of inPieces(step.thinking, 2)) yield events.thinking(piece)
    } else if ("call" in step) {
      const args = JSON.stringify(step.args)
      const sent = step.cutArgs ? args.slice(0, Math.ceil(args.length / 2)) : args
      yield events.call(step.id ?? `call_${newId()}`, step.call, inPieces(sent, 3))
      finish ||= "tool_calls"
    } else if ("usage" in step) usage = { ...usage, ...step.usage }
    else if ("waitMs" in step) await wait(step.waitMs, undefined, { signal })
    else if ("finish" in step) finish = step.finish
    else if ("fail" in step) return yield events.fail(step.fail)
    else if ("cut" in step) {
      if (step.cut === "end") return
      // Lets what was said so far reach the caller before the connection breaks.
      await wait(20)
      throw new Error("dropped by the script")
    } else throw new Error("A refusal has to be the first step.")
  }
  yield events.end(finish || "stop", usage)
}

/** Whole characters, so that no piece ends inside one. */
function inPieces(text: string, count: number): string[] {
  const characters = Array.from(text)
  const size = Math.max(1, Math.ceil(characters.length / count))
  const pieces: string[] = []
  for (let at = 0; at < characters.length; at += size) pieces.push(characters.slice(at, at + size).join(""))
  return pieces
}

function refusal(protocol: Protocol, status: number, detail: string, retryAfter?: number): Reply {
  const headers: Record<string, string> = retryAfter === undefined ? {} : { "retry-after": String(retryAfter) }
  return new Reply(status, protocol === "chat" ? { detail } : { error: { message: detail } }, headers)
}

class ChatEvents implements Events {
  readonly #model: string
  #calls = 0

  constructor(model: string) {
    this.#model = model
  }

  text = (piece: string) => this.#chunk({ content: piece })
  thinking = (piece: string) => this.#chunk({ reasoning: piece })

  call(id: string, name: string, argumentPieces: readonly string[]): string {
    const index = this.#calls++
    const opening = { index, id, type: "function", function: { name, arguments: "" } }
    return [opening, ...argumentPieces.map((piece) => ({ index, function: { arguments: piece } }))]
      .map((call) => this.#chunk({ tool_calls: [call] }))
      .join("")
  }

  end(finish: string, { input, output, cached, reasoning, cost }: Required<ScriptUsage>): string {
    const usage = {
      prompt_tokens: input,
      completion_tokens: output,
      total_tokens: input + output,
      prompt_tokens_details: { cached_tokens: cached },
      completion_tokens_details: { reasoning_tokens: reasoning },
      cost,
    }
    return `${this.#chunk({}, finish)}${this.#data({ choices: [], usage })}data: [DONE]\n\n`
  }

  fail = (): string => {
    throw new Error("This protocol has no failure event.")
  }

  #chunk(delta: unknown, finish: string | null = null): string {
    return this.#data({ choices: [{ index: 0, delta, finish_reason: finish }] })
  }

  #data(fields: object): string {
    const chunk = { id: "chatcmpl-script", object: "chat.completion.chunk", model: this.#model, ...fields }
    return `data: ${JSON.stringify(chunk)}\n\n`
  }
}

class ResponseEvents implements Events {
  #items = 0

  text = (piece: string) => event("response.output_text.delta", { item_id: "msg_1", delta: piece })
  thinking = (piece: string) => event("response.reasoning_summary_text.delta", { item_id: "rs_1", delta: piece })

  call(id: string, name: string, argumentPieces: readonly string[]): string {
    const item = { id: `fc_${++this.#items}`, type: "function_call", call_id: id, name, arguments: "" }
    const whole = argumentPieces.join("")
    return [
      event("response.output_item.added", { item }),
      ...argumentPieces.map((delta) => event("response.function_call_arguments.delta", { item_id: item.id, delta })),
      event("response.function_call_arguments.done", { item_id: item.id, arguments: whole }),
      event("response.output_item.done", { item: { ...item, arguments: whole } }),
    ].join("")
  }

  end(finish: string, { input, output, cached, reasoning }: Required<ScriptUsage>): string {
    const usage = {
      input_tokens: input,
      output_tokens: output,
      total_tokens: input + output,
      input_tokens_details: { cached_tokens: cached },
      output_tokens_details: { reasoning_tokens: reasoning },
    }
    if (finish === "stop" || finish === "tool_calls") {
      return event("response.completed", { response: { status: "completed", usage } })
    }
    const reason = finish === "length" ? "max_output_tokens" : finish
    return event("response.incomplete", {
      response: { status: "incomplete", incomplete_details: { reason }, usage },
    })
  }

  fail = (message: string) => event("response.failed", { response: { status: "failed", error: { message } } })
}

const event = (type: string, fields: object): string =>
  `event: ${type}\ndata: ${JSON.stringify({ type, ...fields })}\n\n`
