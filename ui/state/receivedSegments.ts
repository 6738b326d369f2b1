import { isRecord, listOf } from "../../common/json.ts"
import type { MessageSegment, SegmentKind } from "../../common/records/chat.ts"

/**
 * An example of each kind of segment with what is read of it without asking whether it is there. A field whose name ends
 * in "?" may be missing. Cards of the Assistant are never shared: its chat cannot be.
 */
const NEEDED: { readonly [Kind in SegmentKind]: object | null } = {
  text: { text: "" },
  thinking: { text: "" },
  context: {
    label: "",
    text: "",
    "path?": "",
    "mark?": { seconds: 0, "frame?": 0, "fps?": 0, "duration?": 0 },
  },
  tools: {
    title: "",
    steps: [
      {
        ...{ id: "", name: "", label: "", status: "", "output?": "", "ending?": "", "detail?": "", "durationMs?": 0 },
        ...{ "owner?": "", "parent?": "", "approval?": { token: "", command: "" } },
      },
    ],
  },
  artifact: { artifactId: "", "title?": "", "cloudDocId?": "" },
  compaction: { summary: "", messageCount: 0, "tokensBefore?": 0 },
  stats: {
    ...{ title: "", engine: "", "model?": "", "effort?": "", "note?": "" },
    "stats?": {
      ...{ contextTokens: 0, contextWindow: 0, turns: 0 },
      ...{ lastInputTokens: 0, lastOutputTokens: 0, lastCacheReadTokens: 0, lastCacheCreateTokens: 0 },
    },
  },
  question: {
    questions: [{ question: "", "header?": "", options: [{ label: "", "description?": "" }] }],
    "answered?": "",
  },
  tasks: { tasks: [{ id: "", title: "", prompt: "", status: "", "tldr?": "" }] },
  deepdive: {
    ...{ mode: "", status: "", "corpus?": { files: 0, tokens: 0 } },
    rounds: [{ role: "", model: "", status: "", "summary?": "", "output?": "" }],
  },
  approval: { token: "", title: "", planMarkdown: "", "decided?": "" },
  task_approval: { token: "", name: "", sheet: "", source: "", "decided?": "" },
  signin: { request: { service: "", "why?": "" } },
  desktopsetup: { request: { "why?": "" } },
  workspace: null,
  cli_error: { engine: "", mode: "", message: "" },
}

/** The segments that somebody else's application sent, without those that would be none here. */
export function receivedSegments(segments: unknown): readonly MessageSegment[] {
  return listOf(segments).filter((segment): segment is MessageSegment => {
    if (!isRecord(segment) || typeof segment.kind !== "string") return false
    // A kind of a later version stays, and is not drawn.
    const example = Object.hasOwn(NEEDED, segment.kind) ? NEEDED[segment.kind as SegmentKind] : {}
    return example !== null && holds(segment, example)
  })
}

/** Whether a value has everything that the example has, and each list such elements only. */
function holds(value: unknown, example: unknown): boolean {
  if (Array.isArray(example)) return Array.isArray(value) && value.every((element) => holds(element, example[0]))
  if (!isRecord(example)) return typeof value === typeof example
  return (
    isRecord(value) &&
    Object.entries(example).every(([name, part]) => {
      const field = value[name.replace("?", "")]
      return (name.endsWith("?") && field === undefined) || holds(field, part)
    })
  )
}
