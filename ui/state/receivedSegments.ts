import { isRecord, listOf } from "../../common/json.ts"
import type { MessageSegment } from "../../common/records/chat.ts"

/** What is read of the segments of a chat without asking whether it is there. */
const NEEDED: { readonly [kind: string]: unknown } = {
  text: { text: "" },
  thinking: { text: "" },
  context: { label: "", text: "" },
  tools: { steps: [{ id: "", name: "", label: "" }] },
  question: { questions: [{ question: "" }] },
  tasks: { tasks: [{ title: "" }] },
  deepdive: { rounds: [{ role: "", model: "" }] },
  workspace: { card: {} },
}

/** The segments that somebody else's application sent, without those that would be none here. */
export function receivedSegments(segments: unknown): readonly MessageSegment[] {
  return listOf(segments).filter(
    (segment): segment is MessageSegment => isRecord(segment) && holds(segment, NEEDED[String(segment.kind)] ?? {}),
  )
}

/** Whether a value has everything that the example has, and each list such elements only. */
function holds(value: unknown, example: unknown): boolean {
  if (Array.isArray(example)) return Array.isArray(value) && value.every((element) => holds(element, example[0]))
  if (!isRecord(example)) return typeof value === typeof example
  return isRecord(value) && Object.entries(example).every(([field, part]) => holds(value[field], part))
}
