import "../chat.css"
import { useMemo } from "react"
import type { ToolStep } from "../../../common/records/tools.ts"
import { cx } from "../../kit/index.ts"
import { nestSteps } from "./nestSteps.ts"
import { ToolStepRow } from "./ToolStepRow.tsx"

interface ToolStepListProps {
  /** What the steps are, for screen readers. */
  title: string
  steps: readonly ToolStep[]
  /** A light runs down the thread while a step is at work. */
  live?: boolean
}

/** The steps of a run outside a chat, drawn like those of a message. */
export function ToolStepList({ title, steps, live = true }: ToolStepListProps) {
  const nodes = useMemo(() => [...nestSteps([{ kind: "tools", title, steps }]).values()].flat(), [title, steps])
  const isRunning = steps.some(({ status }) => status === "running" || status === "pending")
  return (
    <ol className={cx("thread told", { live: live && isRunning })} aria-label={title}>
      {nodes.map((node) => (
        <ToolStepRow key={node.step.id} node={node} canDecide={false} />
      ))}
    </ol>
  )
}
