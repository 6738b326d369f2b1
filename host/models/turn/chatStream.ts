import { isRecord, type JsonRecord, recordOf, textOf } from "../../../common/json.ts"
import { chatEventReader, joinedNotes } from "../../../common/models/chatEvent.ts"
import { HttpError } from "../../../common/models/modelErrors.ts"
import { callSorter } from "../../../common/models/toolRound.ts"
import type { StreamedAnswer } from "./streamedAnswer.ts"

/** Makes the function that puts the events of one chat-completions stream into the answer. */
export function chatEventTaker(): (event: JsonRecord, answer: StreamedAnswer) => void {
  const read = chatEventReader()
  const positionOf = callSorter()
  return (event, answer) => {
    const { text, thinking, notes, calls, usage, finishReason, failure } = read(event)
    // Usage often comes in a last event of its own, without a choice.
    answer.keepUsage(usage)
    if (failure) throw new HttpError(failure.status, answer.withoutKey(failure.message))
    answer.addReasoning(thinking)
    answer.notes = joinedNotes(answer.notes, notes)
    answer.addText(text)
    for (const piece of calls) takeCallPiece(piece, positionOf(piece), answer)
    answer.finishReason = finishReason || answer.finishReason
  }
}

function takeCallPiece(piece: JsonRecord, position: number, answer: StreamedAnswer): void {
  const call = answer.callAt(position, textOf(piece.id))
  const called = recordOf(piece.function)
  call.id = textOf(piece.id) || call.id
  call.name += textOf(called.name)
  call.arguments += textOf(called.arguments)
  if (isRecord(piece.extra_content)) call.extraContent = piece.extra_content
  answer.reportCall(call)
}
