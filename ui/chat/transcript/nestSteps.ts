import type { SegmentOf } from "../../../common/records/chat.ts"
import type { ToolStep } from "../../../common/records/tools.ts"
import { waitsForUser } from "../../state/waitingSteps.ts"

export interface StepNode {
  readonly step: ToolStep
  /** The calls that this one made. */
  readonly children: readonly StepNode[]
}

type ToolsSegment = SegmentOf<"tools">

interface Branch {
  readonly place: number
  readonly children: StepNode[]
}

/**
 * Hangs a call under the row that made it, in whichever segment that stands: the row is named by the call's `parent`, or,
 * for sub-agents and workflow steps, by the beginning of its id, which is "<owner>:…". An agent that is asked again has
 * two such rows, and works for the later one. Answers the top rows of each segment.
 */
export function nestSteps(segments: readonly ToolsSegment[]): ReadonlyMap<ToolsSegment, readonly StepNode[]> {
  const branches = new Map<string, Branch>()
  let place = 0
  return new Map(
    segments.map((segment) => {
      const top: StepNode[] = []
      for (const step of segment.steps) {
        const owner = ownerPrefixes(step.id)
          .map((prefix) => branches.get(prefix))
          .find(Boolean)
        const parent = branches.get(step.parent ?? "")
        const branch: Branch = { place: place++, children: [] }
        const above = owner && parent ? (owner.place > parent.place ? owner : parent) : (owner ?? parent)
        ;(above?.children ?? top).push({ step, children: branch.children })
        // A later row takes over from an earlier one of the same name.
        branches.set(step.id, branch)
        if (step.owner) branches.set(step.owner, branch)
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

/** Whether a question to the user stands somewhere among these steps, so that they have to be seen. */
export function holdsQuestion(nodes: readonly StepNode[]): boolean {
  return nodes.some(({ step, children }) => waitsForUser(step) || holdsQuestion(children))
}

/** Whether a step or one that it has started still runs or waits. */
export function isAtWork({ step, children }: StepNode): boolean {
  return step.status === "running" || step.status === "pending" || children.some(isAtWork)
}
