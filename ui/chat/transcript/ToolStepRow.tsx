import { useState } from "react"
import { countOf } from "../../../common/countOf.ts"
import type { ToolStep } from "../../../common/records/tools.ts"
import { inOneLine } from "../../../common/tools/visibleText.ts"
import { cx } from "../../kit/index.ts"
import { hasFailed, waitsForUser } from "../../state/waitingSteps.ts"
import { ToolApproval } from "../cards/ToolApproval.tsx"
import type { StepNode } from "./nestSteps.ts"
import { isAtWork } from "./nestSteps.ts"
import { StepLine } from "./StepLine.tsx"

interface ToolStepRowProps {
  node: StepNode
  /** Whether somebody hears an answer to the approval that a step shows. */
  canDecide: boolean
}

/** A script makes hundreds of calls in a few seconds, and would wait for the drawing of them all. */
const MAX_FOLLOWED_STEPS = 8

/** One call of the agent. Of the calls that it made itself the newest are seen while it runs, and all on a press. */
export function ToolStepRow({ node, canDecide }: ToolStepRowProps) {
  const { step, children } = node
  const [isOpen, setIsOpen] = useState(false)
  const [name, ...summary] = step.label.split(" · ")
  const about = summary.join(" · ")
  const whole = inOneLine(step.detail ?? "")
  const isBeginning = about !== "" && whole.startsWith(about)
  // The open row has all of it below.
  const shownAbout = isBeginning ? !isOpen && (whole === about ? about : `${about}…`) : about
  const hasMore = Boolean(step.output || step.detail) || children.length > 0
  const waits = waitsForUser(step)
  const followed = isAtWork(node)
    ? children.filter((child, index) => index >= children.length - MAX_FOLLOWED_STEPS || isAtWork(child))
    : []
  const shown = isOpen ? children : followed
  const hiddenSteps = shown.length < children.length && countOf(children.length, "step")
  return (
    <li className={cx("step", stateOf(step, canDecide))}>
      <StepLine
        name={name}
        about={waits && canDecide ? undefined : shownAbout || (waits && step.approval?.command)}
        code
        note={step.approval?.decided === "denied" ? "Denied" : (step.ending ?? hiddenSteps)}
        isOpen={isOpen}
        onToggle={hasMore ? () => setIsOpen(!isOpen) : undefined}
      />
      {step.picture && <img className="thumbnail" src={step.picture} alt={step.label} />}
      {isOpen && <StepOutput step={step} isCode={isBeginning} />}
      {waits && step.approval && <ToolApproval name={step.name} approval={step.approval} enabled={canDecide} />}
      {shown.length > 0 && (
        <ol className="thread">
          {shown.map((child) => (
            <ToolStepRow key={child.step.id} node={child} canDecide={canDecide} />
          ))}
        </ol>
      )}
    </li>
  )
}

function StepOutput({ step: { detail, output, durationMs }, isCode }: { step: ToolStep; isCode: boolean }) {
  const Detail = isCode ? "code" : "p"
  return (
    <>
      {detail && <Detail className="step-detail">{detail}</Detail>}
      {output && <pre className="output">{output}</pre>}
      {durationMs !== undefined && <p className="step-detail">{(durationMs / 1000).toFixed(1)} s</p>}
    </>
  )
}

function stateOf(step: ToolStep, canDecide: boolean): string | undefined {
  if (waitsForUser(step)) return canDecide ? "waits" : undefined
  if (hasFailed(step)) return "bad"
  return step.status === "done" ? undefined : "running"
}
