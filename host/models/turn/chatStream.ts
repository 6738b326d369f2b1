import { isRecord, type JsonRecord, listOf, recordOf, textOf } from "../../../common/json.ts"
import { callPosition } from "../../../common/models/toolRound.ts"
import { HttpError } from "./modelErrors.ts"
import type { StreamedAnswer } from "./streamedAnswer.ts"

/** Puts one event of a chat-completions stream into the answer. */
export function takeChatEvent(event: JsonRecord, answer: StreamedAnswer): void {
  // Usage often comes in a last event of its own, without a choice.
  answer.keepUsage(event.usage)
  refuseReportedError(recordOf(event.error), answer)
  const choice = recordOf(listOf(event.choices)[0])
  const delta = recordOf(choice.delta)
  answer.addReasoning(textOf(typeof delta.reasoning === "string" ? delta.reasoning : delta.reasoning_content))
  answer.reasoningContent += textOf(delta.reasoning_content)
  answer.addText(textOf(delta.content))
  for (const piece of listOf(delta.tool_calls)) takeCallPiece(recordOf(piece), answer)
  // An answer that ends in an error is cut, not finished.
  if (choice.finish_reason !== "error") answer.finishReason = textOf(choice.finish_reason) || answer.finishReason
}

/** Routers report a provider's failure inside the stream, with the status that it would have had at the start. */
function refuseReportedError({ code, message }: JsonRecord, answer: StreamedAnswer): void {
  if (typeof code === "number" && code >= 400) throw new HttpError(code, answer.withoutKey(textOf(message)))
}

function takeCallPiece(piece: JsonRecord, answer: StreamedAnswer): void {
  const newest = answer.newestCall
  const call = answer.callAt(callPosition(piece, newest, newest?.position ?? 0), textOf(piece.id))
  const called = recordOf(piece.function)
  call.id = textOf(piece.id) || call.id
  call.name += textOf(called.name)
  call.arguments += textOf(called.arguments)
  if (isRecord(piece.extra_content)) call.extraContent = piece.extra_content
  answer.reportCall(call)
}
