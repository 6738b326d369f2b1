import type { SegmentOf } from "../../../common/records/chat.ts"
import type { ToolStep } from "../../../common/records/tools.ts"

export interface StepNode {
  readonly step: ToolStep
  /** The calls that this one made. */
  readonly children: readonly StepNode[]
}

type ToolsSegment = SegmentOf<"tools">

/**
 * Hangs the calls of sub-agents and workflow steps under the row that made them, in whichever segment it stands: the id of
 * such a call is "<owner>:…". Answers the top rows of each segment.
 */
export function nestSteps(segments: readonly ToolsSegment[]): ReadonlyMap<ToolsSegment, readonly StepNode[]> {
  const owners = new Map<string, StepNode[]>()
  return new Map(
    segments.map((segment) => {
      const top: StepNode[] = []
      for (const step of segment.steps) {
        const children: StepNode[] = []
        const siblings = ownerPrefixes(step.id).map((prefix) => owners.get(prefix))
        ;(siblings.find(Boolean) ?? top).push({ step, children })
        // A later row takes over from an earlier one of the same name.
        owners.set(step.id, children)
        if (step.owner) owners.set(step.owner, children)
      }
      return [segment, top]
    }),
  )
}

/** "a:b:c" may belong to "a:b" or to "a"; the nearest comes first. */
function ownerPrefixes(id: string): readonly string[] {
  const prefixes: string[] = []
  for (let end = id.lastIndexOf(":"); end > 0; end = id.lastIndexOf(":", end - 1)) prefixes.push(id.slice(0, end))
  return prefixes
}
