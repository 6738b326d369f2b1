import { ChevronDown, ChevronRight } from "lucide-react"
import { useState } from "react"
import { countOf } from "../../../common/countOf.ts"
import type { SegmentOf } from "../../../common/records/chat.ts"
import { cx } from "../../kit/index.ts"
import { hasFailed } from "../../state/waitingSteps.ts"
import type { WorkSegment } from "./groupSegments.ts"
import type { StepNode } from "./nestSteps.ts"
import { holdsQuestion } from "./nestSteps.ts"
import { ThoughtRow } from "./ThoughtRow.tsx"
import { ToolStepRow } from "./ToolStepRow.tsx"

const MAX_BEADS = 16

interface WorkGroupProps {
  segments: readonly WorkSegment[]
  nodesOf: (segment: SegmentOf<"tools">) => readonly StepNode[]
  /** The agent works here just now, so the thread runs on to its glyph. */
  live: boolean
  canDecide: boolean
}

/** What the agent thought and did between two texts: a thread, or its steps laid flat in one row. */
export function WorkGroup({ segments, nodesOf, live, canDecide }: WorkGroupProps) {
  const [isUnfolded, setIsUnfolded] = useState(false)
  const tools = segments.filter((segment) => segment.kind === "tools")
  const isFolded =
    !live &&
    tools.length > 0 &&
    tools.every(({ collapsed }) => collapsed) &&
    !(canDecide && holdsQuestion(tools.flatMap(nodesOf)))
  return (
    <>
      {isFolded && <FoldMark tools={tools} isOpen={isUnfolded} onToggle={() => setIsUnfolded(!isUnfolded)} />}
      {(!isFolded || isUnfolded) && (
        <ol className={cx("thread", { live, unfolded: isFolded })}>
          {segments.map((segment, index) =>
            segment.kind === "thinking" ? (
              // biome-ignore lint/suspicious/noArrayIndexKey: the agent's work only grows at its end
              <ThoughtRow key={index} text={segment.text} live={live && index === segments.length - 1} />
            ) : (
              nodesOf(segment).map((node) => <ToolStepRow key={node.step.id} node={node} canDecide={canDecide} />)
            ),
          )}
        </ol>
      )}
    </>
  )
}

interface FoldMarkProps {
  tools: readonly SegmentOf<"tools">[]
  isOpen: boolean
  onToggle: () => void
}

function FoldMark({ tools, isOpen, onToggle }: FoldMarkProps) {
  const steps = tools.flatMap((segment) => segment.steps)
  const Chevron = isOpen ? ChevronDown : ChevronRight
  return (
    <button type="button" className="fold" aria-expanded={isOpen} onClick={onToggle}>
      <Chevron className="i i12" /> {tools[0]?.title} <small>{countOf(steps.length, "step")}</small>
      {steps.length <= MAX_BEADS && !isOpen && (
        <i className="beads" aria-hidden="true">
          {steps.map((step) => (
            <b key={step.id} className={hasFailed(step) ? "bad" : undefined} />
          ))}
        </i>
      )}
    </button>
  )
}
