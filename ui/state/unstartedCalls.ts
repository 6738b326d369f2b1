import type { MessageSegment } from "../../common/records/chat.ts"
import type { ToolStep } from "../../common/records/tools.ts"
import { mapChanged } from "./changes.ts"
import { waitsForUser } from "./waitingSteps.ts"

// A call has its row as soon as the model begins to write it. Until the call itself begins, nothing has been done.

const SMALL_ARGUMENTS_CHARS = 400
const STILL_WRITTEN = / · (?:preparing…|writing… \d+ K?B)$/

/** The label of a call that is being written. */
export function writtenCallLabel(toolName: string, chars: number): string {
  const size = chars < 1024 ? `${chars} B` : `${Math.round(chars / 1024)} KB`
  return `${toolName} · ${chars <= SMALL_ARGUMENTS_CHARS ? "preparing…" : `writing… ${size}`}`
}

const isUnstarted = ({ label, output }: ToolStep) => output === undefined && STILL_WRITTEN.test(label)

/** False for what was only written, and for what the user was asked about and never answered. */
export const hasBegun = (step: ToolStep) => !isUnstarted(step) && !waitsForUser(step)

/** Takes back the rows of calls that will not begin any more. */
export function withoutUnstarted(segments: readonly MessageSegment[]): readonly MessageSegment[] {
  if (!segments.some((segment) => segment.kind === "tools" && segment.steps.some(isUnstarted))) return segments
  return mapChanged(segments, (segment) =>
    segment.kind === "tools" && segment.steps.some(isUnstarted)
      ? { ...segment, steps: segment.steps.filter((step) => !isUnstarted(step)) }
      : segment,
  ).filter((segment) => segment.kind !== "tools" || segment.steps.length > 0)
}
