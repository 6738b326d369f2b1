import type { JsonRecord } from "../../../common/json.ts"
import { bringsAnswer, joinedNotes } from "../../../common/models/chatEvent.ts"
import { HttpError, ReportedFailure } from "../../../common/models/modelErrors.ts"
import { eventReader } from "../../../common/models/protocols.ts"
import type { ChatRequest } from "../../../common/models/repairs.ts"
import { callSorter, growCall } from "../../../common/models/toolRound.ts"
import type { StreamedAnswer } from "./streamedAnswer.ts"

/** Makes the function that puts the events of the answer to this request into it. */
export function eventTaker(request: ChatRequest): (event: JsonRecord, answer: StreamedAnswer) => void {
  const read = eventReader(request)
  const positionOf = callSorter()
  return (event, answer) => {
    const brought = read(event)
    const { text, thinking, notes, calls, usage, finishReason, failure } = brought
    // Usage often comes in a last event of its own, without a choice.
    answer.keepUsage(usage)
    if (failure) {
      const said = answer.withoutKey(failure.message)
      throw request.protocol ? new ReportedFailure(said, failure.status !== 400) : new HttpError(failure.status, said)
    }
    answer.hasBegun ||= bringsAnswer(brought)
    answer.addReasoning(thinking)
    answer.notes = joinedNotes(answer.notes, notes)
    answer.addText(text)
    for (const piece of calls) {
      const call = answer.callAt(positionOf(piece))
      growCall(call, piece)
      answer.reportCall(call)
    }
    answer.finishReason = finishReason || answer.finishReason
  }
}
