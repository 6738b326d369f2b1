import { parseJson } from "../../../common/json.ts"
import { asObjectText } from "../../../common/models/toolRound.ts"
import type { MessageToolCall, ModelMessage } from "../../../common/records/models.ts"
import { CHARS_PER_TOKEN, estimateContextTokens, messageChars } from "./messageSize.ts"

const CLEAR_START_FRACTION = 0.6
const CLEAR_TARGET_FRACTION = 0.45
const CLEAR_KEEP_RESULTS = 3
const CLEAR_PROTECT_FRACTION = 0.2
const CLEARED_RESULT_CHARS = 600
const CLEARED_ARG_CHARS = 400

/** The opening of a cleared result, which is never cleared again. */
export const CLEARED_MARK = "[Result cleared from context"

/**
 * Makes room once the conversation fills more than its share of the model's window: the oldest tool results and long
 * call arguments give way to a note, in place. Every call keeps its result message, so the model still sees what it ran.
 */
export function clearOldToolResults(messages: readonly ModelMessage[], windowTokens: number): number {
  let estimate = estimateContextTokens(messages)
  if (estimate <= CLEAR_START_FRACTION * windowTokens) return 0
  const target = CLEAR_TARGET_FRACTION * windowTokens
  const calls = new Map(messages.flatMap((message) => message.tool_calls ?? []).map((call) => [call.id, call]))
  const callOf = (result: ModelMessage) => calls.get(result.tool_call_id ?? "")
  const results = messages.filter((message) => message.role === "tool")
  const newest = protectedCount(results, callOf, CLEAR_PROTECT_FRACTION * windowTokens)

  let changed = 0
  for (const result of results.slice(0, results.length - newest)) {
    if (estimate <= target) break
    const saved = clearResult(result, callOf(result))
    if (saved <= 0) continue
    estimate -= saved / CHARS_PER_TOKEN
    changed++
  }
  return changed
}

function protectedCount(
  results: readonly ModelMessage[],
  callOf: (result: ModelMessage) => MessageToolCall | undefined,
  maxTokens: number,
): number {
  let count = 0
  let tokens = 0
  for (const result of results.toReversed()) {
    const size = (messageChars(result) + (callOf(result)?.function.arguments.length ?? 0)) / CHARS_PER_TOKEN
    if (count >= CLEAR_KEEP_RESULTS && tokens + size > maxTokens) break
    tokens += size
    count++
  }
  return count
}

/** Answers the characters that were saved. */
function clearResult(result: ModelMessage, call: MessageToolCall | undefined): number {
  let saved = 0
  const { content } = result
  if (typeof content === "string" && content.length > CLEARED_RESULT_CHARS && !content.startsWith(CLEARED_MARK)) {
    const tool = call?.function.name ?? "this tool"
    result.content = `${CLEARED_MARK} to save space: ${content.length.toLocaleString()} characters from ${tool}. The call shows what was run; run it again if you need the output.]`
    saved += content.length - result.content.length
  }
  const written = call?.function.arguments ?? ""
  if (call && written.length > 3 * CLEARED_ARG_CHARS) {
    call.function.arguments = shortenToolArguments(written)
    saved += written.length - call.function.arguments.length
  }
  return saved
}

/** Cuts every long text in the arguments of a call; what comes out is still one JSON object. */
export function shortenToolArguments(written: string): string {
  return JSON.stringify(shortened(parseJson(asObjectText(written))))
}

function shortened(value: unknown): unknown {
  if (typeof value === "string") {
    const cut = value.length - CLEARED_ARG_CHARS
    return cut > 0
      ? `${value.slice(0, CLEARED_ARG_CHARS)}…[${cut.toLocaleString()} more characters cleared from context]`
      : value
  }
  if (Array.isArray(value)) return value.map(shortened)
  if (typeof value !== "object" || value === null) return value
  return Object.fromEntries(Object.entries(value).map(([key, field]) => [key, shortened(field)]))
}
