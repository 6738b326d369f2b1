import { countOf } from "../../../common/countOf.ts"
import type { SegmentOf } from "../../../common/records/chat.ts"
import type { ToolStep } from "../../../common/records/tools.ts"
import { hasBegun } from "../../state/unstartedCalls.ts"
import { toolDisplayName } from "../../tools/labels.ts"
import { traceNotes } from "../text/traceNotes.ts"

const MARKER_GROUPS_LIMIT = 8
const MARKER_HINT_CHARS = 48

interface StepGroup {
  readonly key: string
  readonly hint: string
  steps: number
  failed: number
  /** Commands that the user's stop has ended. */
  stopped: number
  /** Begun, and without a result: a stop or a quit came first. */
  cutOff: number
}

/** One line for the tool calls of a passed turn, whose results are no longer at hand. */
export function toolStepsMarker(segment: Pick<SegmentOf<"tools">, "steps">): string {
  const steps = segment.steps.filter(hasBegun)
  if (!steps.length) return ""
  const groups = new Map<string, StepGroup>()
  for (const step of steps) {
    const { key, hint } = labelParts(step)
    const group = groups.get(key) ?? { key, hint, steps: 0, failed: 0, stopped: 0, cutOff: 0 }
    group.steps++
    if (step.status === "error") group.failed++
    else if (step.ending?.startsWith("stopped by")) group.stopped++
    else if (step.output === undefined) group.cutOff++
    groups.set(key, group)
  }
  const named = [...groups.values()].slice(0, MARKER_GROUPS_LIMIT).map(groupText)
  const more = groups.size - named.length
  const calls = named.join(", ") + (more > 0 ? `…(+${more} more)` : "")
  const agents = steps.filter(({ name, owner }) => name === "sub_agent" && owner).length
  return traceNotes.ranTools(steps.length, agents ? `${calls}, ${countOf(agents, "sub-agent")}` : calls)
}

function groupText({ key, hint, steps, failed, stopped, cutOff }: StepGroup): string {
  const ends = [
    [failed, "failed"],
    [stopped, "stopped by the user"],
    [cutOff, "cut off or still running"],
  ] as const
  const failures = ends.map(([count, end]) => (count ? ` (${count} ${end})` : "")).join("")
  if (steps > 1) return `${key} ×${steps}${failures}`
  const shown = hint.length > MARKER_HINT_CHARS ? `${hint.slice(0, MARKER_HINT_CHARS).trimEnd()}…` : hint
  return `${key}${shown && ` · ${shown}`}${failures}`
}

/** A label is the tool's name and, where there was an argument worth showing, " · " and that argument. */
function labelParts({ name, label }: ToolStep): { readonly key: string; readonly hint: string } {
  const displayName = toolDisplayName(name)
  const key = label.startsWith(displayName) ? displayName : label.split(" · ")[0]!
  const prefix = `${key} · `
  return { key, hint: label.startsWith(prefix) ? label.slice(prefix.length) : "" }
}
