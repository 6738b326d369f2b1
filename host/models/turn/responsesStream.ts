import { isRecord, type JsonRecord, recordOf, textOf } from "../../../common/json.ts"
import type { RawUsage } from "../../../common/records/models.ts"
import { ReportedFailure } from "./modelErrors.ts"
import type { AttemptResult, GrowingCall, StreamedAnswer } from "./streamedAnswer.ts"

/** Makes the function that puts the events of one Responses stream into the answer. */
export function responsesEventTaker(): (event: JsonRecord, answer: StreamedAnswer) => void {
  const calls = new Map<string, GrowingCall>()

  function callOf(key: string, answer: StreamedAnswer, item: JsonRecord): GrowingCall {
    const known = calls.get(key)
    if (known) return known
    // Positions count the tool calls alone; the endpoint's numbering counts its other items too.
    const call = answer.callAt(answer.callCount, textOf(item.call_id), textOf(item.name))
    calls.set(key, call)
    return call
  }

  return (event, answer) => {
    const item = recordOf(event.item)
    const itemKey = textOf(item.id) || textOf(event.item_id)
    switch (event.type) {
      case "response.output_text.delta":
        answer.addText(textOf(event.delta))
        break
      case "response.reasoning_summary_text.delta":
      case "response.reasoning_text.delta":
        answer.addReasoning(textOf(event.delta))
        break
      case "response.output_item.added":
        if (item.type === "function_call") callOf(itemKey || `item_${answer.callCount}`, answer, item)
        break
      case "response.function_call_arguments.delta": {
        const call = callOf(itemKey, answer, event)
        call.arguments += textOf(event.delta)
        call.id = textOf(event.call_id) || call.id
        answer.reportCall(call)
        break
      }
      case "response.function_call_arguments.done": {
        const call = callOf(itemKey, answer, event)
        if (typeof event.arguments === "string") call.arguments = event.arguments
        call.id = textOf(event.call_id) || call.id
        break
      }
      case "response.output_item.done": {
        if (item.type !== "function_call") break
        const call = callOf(itemKey, answer, item)
        call.name = textOf(item.name) || call.name
        call.id = textOf(item.call_id) || call.id
        call.arguments = textOf(item.arguments) || call.arguments
        answer.reportCall(call)
        break
      }
      case "response.completed":
      case "response.incomplete": {
        const response = recordOf(event.response)
        answer.keepUsage(normalizeUsage(response.usage))
        if (event.type === "response.completed") answer.finishReason = answer.callCount > 0 ? "tool_calls" : "stop"
        else answer.finishReason = incompleteReason(response)
        break
      }
      case "response.failed":
      case "error":
        answer.keepUsage(normalizeUsage(recordOf(event.response).usage))
        throw new ReportedFailure(answer.withoutKey(failureText(event)))
    }
  }
}

/** A call whose name never arrived cannot be run. */
export function withoutNamelessCalls(result: AttemptResult): AttemptResult {
  return { ...result, toolCalls: result.toolCalls.filter((call) => call.name) }
}

function incompleteReason(response: JsonRecord): string {
  const reason = textOf(recordOf(response.incomplete_details).reason)
  return reason === "max_output_tokens" ? "length" : reason || "incomplete"
}

function failureText(event: JsonRecord): string {
  const sources = [recordOf(event.response).error, event.error, event].map(recordOf)
  for (const source of sources) {
    const text = textOf(source.message) || textOf(source.code)
    if (text) return text
  }
  return "the model reported a failure"
}

/** Token usage in the field names of chat completions, which the rest of the application reads. */
function normalizeUsage(usage: unknown): RawUsage | null {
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
  }
}
