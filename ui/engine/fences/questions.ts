import { asText, isRecord, listOf } from "../../../common/json.ts"
import type { AgentQuestion, MessageSegment } from "../../../common/records/chat.ts"
import { listIn, replaceFences } from "./fencedBlocks.ts"

const QUESTION_FENCE = "pmr-question"

const MAX_QUESTIONS = 4
const MAX_OPTIONS = 6
const MAX_HEADER_LENGTH = 24

/** Reads the questions of a card out of whatever a model wrote. */
export function normalizeQuestions(value: unknown): AgentQuestion[] {
  const candidates = listIn(value, "questions") ?? (isRecord(value) && value.question ? [value] : [])
  return candidates.slice(0, MAX_QUESTIONS).flatMap((candidate) => {
    if (!isRecord(candidate)) return []
    const question = asText(candidate.question).trim()
    if (!question) return []
    const header = asText(candidate.header).slice(0, MAX_HEADER_LENGTH)
    return [
      {
        question,
        ...(header && { header }),
        multiSelect: Boolean(candidate.multiSelect),
        options: listOf(candidate.options).flatMap(readOption).slice(0, MAX_OPTIONS),
      },
    ]
  })
}

function readOption(value: unknown): AgentQuestion["options"][number][] {
  const label = (isRecord(value) ? asText(value.label) : typeof value === "string" ? value : "").trim()
  if (!label) return []
  const description = isRecord(value) ? asText(value.description) : ""
  return [description ? { label, description } : { label }]
}

export function extractQuestionFences(segments: readonly MessageSegment[]) {
  return replaceFences(segments, QUESTION_FENCE, (body) => {
    const questions = normalizeQuestions(body)
    return questions.length ? { kind: "question", questions } : null
  })
}
