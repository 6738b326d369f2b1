import type { WorkflowStep } from "../../../common/records/automation.ts"
import { cx, Toggle } from "../../kit/index.ts"
import type { PatchStep } from "./StepEditorOverlay.tsx"

interface ApprovalToggleProps {
  step: WorkflowStep
  isLast: boolean
  patch: PatchStep
}

export function ApprovalToggle({ step, isLast, patch }: ApprovalToggleProps) {
  const isOn = step.requiresApproval === true
  return (
    <section className={cx("approval-gate", { on: isOn })}>
      <Toggle
        checked={isOn}
        disabled={isLast}
        onChange={(next) => patch({ requiresApproval: next || undefined })}
        label={
          <>
            Check with me before continuing
            <small>
              {explanation(isOn, isLast)}
              {!isLast && " Takes effect when run as a cloud automation: a run on this computer does not stop here."}
            </small>
            {isOn && !isLast && (
              <small>
                A waiting run holds indefinitely and costs nothing while it waits — but it also won’t finish until you
                look at it.
              </small>
            )}
          </>
        }
      />
    </section>
  )
}

function explanation(isOn: boolean, isLast: boolean): string {
  if (isLast) return "This is the last step — there is nothing after it to hold, so this has no effect here."
  return isOn
    ? "The run will pause here and show you this step’s result. Approve it to carry on, or send it back with notes and the next step works from those."
    : "The run continues straight through. Turn this on to review this step’s result before the workflow goes any further."
}
