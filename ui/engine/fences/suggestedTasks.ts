import { nanoid } from "nanoid"
import { asText, isRecord } from "../../../common/json.ts"
import type { MessageSegment, SuggestedTask } from "../../../common/records/chat.ts"
import { wholeLetters } from "../../../common/wholeLetters.ts"
import { listIn, replaceFences } from "./fencedBlocks.ts"

const TASK_FENCE = "pmr-task"

const MAX_TASKS = 4
const MAX_TITLE_LENGTH = 80
const MAX_TLDR_LENGTH = 400

/** Reads follow-up tasks out of whatever a model wrote. */
export function normalizeSuggestedTasks(value: unknown): SuggestedTask[] {
  const candidates = listIn(value, "tasks") ?? [value]
  return candidates.slice(0, MAX_TASKS).flatMap((candidate) => {
    if (!isRecord(candidate)) return []
    const title = wholeLetters(asText(candidate.title).trim(), MAX_TITLE_LENGTH)
    const prompt = asText(candidate.prompt).trim()
    if (!title || !prompt) return []
    const tldr = wholeLetters(asText(candidate.tldr).trim(), MAX_TLDR_LENGTH)
    return [{ id: nanoid(8), title, prompt, ...(tldr && { tldr }), status: "pending" as const }]
  })
}

export function extractTaskFences(segments: readonly MessageSegment[]) {
  return replaceFences(segments, TASK_FENCE, (body) => {
    const tasks = normalizeSuggestedTasks(body)
    return tasks.length ? { kind: "tasks", tasks } : null
  })
}
