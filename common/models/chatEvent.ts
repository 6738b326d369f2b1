import { isRecord, type JsonRecord, listOf, recordOf, textOf } from "../json.ts"
import type { ProviderNotes } from "../records/models.ts"
import { isContextOverflow } from "./contextOverflow.ts"
import { reasonIn } from "./explanation.ts"
import { isMiswrittenCall } from "./miswrittenCall.ts"

/**
 * What one event of a chat-completions stream brings, whichever provider wrote it. They agree on plain text and on tool
 * calls, and each has its own way with the rest.
 */
export interface ChatEvent {
  readonly text: string
  readonly thinking: string
  readonly notes: ProviderNotes
  readonly calls: readonly JsonRecord[]
  readonly usage: JsonRecord | null
  /** "length" and "content_filter" for an answer that was cut; "" while it goes on, and when it broke off. */
  readonly finishReason: string
  readonly failure: ReportedError | null
}

/** Some streams open with an event that brings nothing of the answer yet. */
export const bringsAnswer = ({ text, thinking, calls }: ChatEvent): boolean =>
  text !== "" || thinking !== "" || calls.length > 0

/** A failure inside an answer that had been accepted, with the status that it would have had at the start. */
interface ReportedError {
  readonly status: number
  readonly message: string
}

/** Makes the function that reads the events of one answer, in their order. */
export function chatEventReader(): (event: JsonRecord) => ChatEvent {
  const split = thoughtSplitter()
  let hasCalls = false
  return (event) => {
    const choice = recordOf(listOf(event.choices)[0])
    const delta = recordOf(choice.delta)
    const reasoning = textOf(delta.reasoning_content)
    const finishReason = finishReasonOf(textOf(choice.finish_reason))
    const parts = contentParts(delta.content)
    const calls = listOf(delta.tool_calls).map(recordOf)
    hasCalls ||= calls.length > 0
    const isLast = choice.finish_reason !== undefined && choice.finish_reason !== null
    const content = split(parts.text + textOf(delta.refusal), isLast, finishReason === "stop" && !hasCalls)
    return {
      text: content.text,
      thinking: (typeof delta.reasoning === "string" ? delta.reasoning : reasoning) + parts.thinking + content.thinking,
      notes: {
        reasoning_content: reasoning + content.thinking,
        reasoning_details: listOf(delta.reasoning_details).filter(isRecord),
      },
      calls,
      // Moonshot puts it into the choice, Groq under a name of its own.
      usage: [event.usage, choice.usage, recordOf(event.x_groq).usage].find(isRecord) ?? null,
      finishReason,
      failure: errorIn(event) ?? miswrittenIn(textOf(choice.finish_reason)),
    }
  }
}

/** The event in the words of chat completions, for somebody who reads these alone. */
export const asChatCompletion = ({ text, thinking, calls, usage, finishReason, failure }: ChatEvent): JsonRecord => ({
  choices: [{ delta: { content: text, reasoning: thinking, tool_calls: calls }, finish_reason: finishReason || null }],
  ...(usage && { usage }),
  ...(failure && { error: failure }),
})

/** The notes of one answer, joined from those of its events. */
export function joinedNotes(first: ProviderNotes, next: ProviderNotes): ProviderNotes {
  const thoughts = (first.reasoning_content ?? "") + (next.reasoning_content ?? "")
  const details = [...(first.reasoning_details ?? [])].map(recordOf)
  for (const piece of (next.reasoning_details ?? []).map(recordOf)) {
    const last = recordOf(details.at(-1))
    // A text comes in pieces, its signature with the last of them. What is sealed comes whole.
    const grows = (["text", "summary"] as const).find(
      (field) => typeof last[field] === "string" && typeof piece[field] === "string",
    )
    if (!grows || last.type !== piece.type || last.index !== piece.index) details.push(piece)
    else details[details.length - 1] = { ...last, ...piece, [grows]: textOf(last[grows]) + textOf(piece[grows]) }
  }
  return { ...(thoughts && { reasoning_content: thoughts }), ...(details.length && { reasoning_details: details }) }
}

/** Mistral's models that think send lists: thoughts, and at the turn both thoughts and the first words of the answer. */
function contentParts(content: unknown): { readonly text: string; readonly thinking: string } {
  if (typeof content === "string") return { text: content, thinking: "" }
  const parts = listOf(content).map(recordOf)
  const textsOf = (entries: readonly unknown[]) => entries.map((entry) => textOf(recordOf(entry).text)).join("")
  return {
    text: textsOf(parts.filter(({ type }) => type === "text")),
    thinking: parts.map(({ thinking }) => textOf(thinking) || textsOf(listOf(thinking))).join(""),
  }
}

const OPENING = "<think>"
const CLOSING = "</think>"

/**
 * MiniMax and hosts of open models write the thinking between tags at the beginning of the answer. A tag may
 * come in pieces, so what could be the beginning of one waits for the next piece. An answer may also begin with a word
 * about the tag: then a space follows it, or a whole answer ends without the other tag.
 */
function thoughtSplitter(): (
  piece: string,
  isLast: boolean,
  isWhole: boolean,
) => { readonly text: string; readonly thinking: string } {
  let place: "start" | "thoughts" | "behind" | "answer" = "start"
  let held = ""
  let thoughts = ""

  return (piece, isLast, isWhole) => {
    if (place === "answer") return { text: piece, thinking: "" }
    held += piece
    let thinking = ""
    if (place === "start") {
      const begun = held.trimStart()
      if (begun.length > OPENING.length && begun.startsWith(OPENING) && begun[OPENING.length] !== " ") {
        place = "thoughts"
        held = begun.slice(OPENING.length)
      } else if (!OPENING.startsWith(begun) || isLast) place = "answer"
    }
    if (place === "thoughts") {
      const end = held.indexOf(CLOSING)
      const known = end >= 0 ? end : held.length - (isLast ? 0 : beginningAtEnd(held, CLOSING))
      thinking = held.slice(0, known)
      held = held.slice(end >= 0 ? end + CLOSING.length : known)
      if (end >= 0) place = "behind"
      thoughts += thinking
      if (place === "thoughts" && isWhole) {
        place = "answer"
        held = OPENING + thoughts
      }
    }
    if (place === "behind") {
      held = held.trimStart()
      if (held) place = "answer"
    }
    const text = place === "answer" ? held : ""
    if (text) held = ""
    return { text, thinking }
  }
}

/** How many characters at the end of the text may be the beginning of the tag. */
function beginningAtEnd(text: string, tag: string): number {
  for (let length = Math.min(tag.length - 1, text.length); length > 0; length--) {
    if (text.endsWith(tag.slice(0, length))) return length
  }
  return 0
}

function finishReasonOf(reason: string): string {
  // OpenRouter, Z.AI and DeepSeek name the failure of a machine here: such an answer is cut, not finished.
  if (/^(error|network_error|insufficient_system_resource)$/.test(reason)) return ""
  if (/^(model_length|max_tokens)$/.test(reason)) return "length"
  return /content_filter|sensitive|safety|refusal/i.test(reason) ? "content_filter" : reason
}

/** Google ends an answer so. */
const miswrittenIn = (reason: string): ReportedError | null =>
  isMiswrittenCall(reason) ? { status: 400, message: reason } : null

/** Routers and hosts report it with a status, with a word for it, or with nothing but a sentence. */
function errorIn(event: JsonRecord): ReportedError | null {
  const error = event.object === "error" ? event : (event.error ?? recordOf(event.x_groq).error ?? refusalIn(event))
  if (!error) return null
  const { code, status, status_code: statusCode, type } = recordOf(error)
  const message = reasonIn({ error })
  const given = [code, status, statusCode].map(Number).find((number) => number >= 400 && number < 600)
  if (!given && !message) return null
  const words = [code, type, message].join(" ")
  const guessed =
    isContextOverflow(words) || /invalid_request/i.test(words) ? 400 : /rate.?limit/i.test(words) ? 429 : 500
  return { status: given ?? guessed, message: message || `${code || type || "The model reported a failure."}` }
}

/** MiniMax answers with success, and with a number of its own that says otherwise. */
function refusalIn({ base_resp }: JsonRecord): JsonRecord | undefined {
  const { status_code: code, status_msg: message } = recordOf(base_resp)
  if (!code) return undefined
  const status = code === 1002 ? 429 : [1000, 1001, 1013].includes(Number(code)) ? 500 : 400
  return { status, message }
}
