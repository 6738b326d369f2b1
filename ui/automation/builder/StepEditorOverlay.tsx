import { ArrowLeft, Bot, ChevronLeft, ChevronRight, UsersRound } from "lucide-react"
import type { WorkflowStep } from "../../../common/records/automation.ts"
import { Button, IconButton, useEscape } from "../../kit/index.ts"
import { Overlay } from "../Overlay.tsx"
import { SaveButton } from "../SaveButton.tsx"
import { ApprovalToggle } from "./ApprovalToggle.tsx"
import { DocPermissionsControl } from "./DocPermissionsControl.tsx"
import { HelperTeamStepEditor } from "./HelperTeamStepEditor.tsx"
import { LlmStepEditor } from "./LlmStepEditor.tsx"

export type PatchStep = (fields: Partial<WorkflowStep>) => void

interface StepEditorOverlayProps {
  step: WorkflowStep
  index: number
  total: number
  isDirty: boolean
  patch: PatchStep
  onBack: () => void
  onGo: (by: 1 | -1) => void
  onSave: () => void
}

const EDITORS = {
  llm: { Icon: Bot, heading: "Edit step", Editor: LlmStepEditor },
  subagent: { Icon: UsersRound, heading: "Edit helper team", Editor: HelperTeamStepEditor },
} satisfies Readonly<Record<WorkflowStep["type"], object>>

export function StepEditorOverlay(props: StepEditorOverlayProps) {
  const { step, index, total, isDirty, patch, onBack, onGo, onSave } = props
  const { Icon, heading, Editor } = EDITORS[step.type]
  useEscape(true, onBack)
  return (
    <Overlay from="right" label={heading}>
      <header className="pane-head">
        <Button variant="subtle" size="sm" title="Back" onClick={onBack}>
          <ArrowLeft className="i i14" /> <span>Back</span>
        </Button>
        <Icon className="i" />
        <h1>{heading}</h1>
        <em className="step-place">
          Step {index + 1} of {total}
        </em>
        <i className="grow" />
        <IconButton title="Previous step" disabled={index === 0} onClick={() => onGo(-1)}>
          <ChevronLeft className="i" />
        </IconButton>
        <IconButton title="Next step" disabled={index === total - 1} onClick={() => onGo(1)}>
          <ChevronRight className="i" />
        </IconButton>
        <SaveButton isDirty={isDirty} onSave={onSave} />
      </header>
      <div key={step.id} className="page">
        <div className="column">
          <Editor step={step} patch={patch} />
          <ApprovalToggle step={step} isLast={index === total - 1} patch={patch} />
          <DocPermissionsControl
            value={step.docPermissions}
            isTeam={step.type === "subagent"}
            onChange={(docPermissions) => patch({ docPermissions })}
          />
        </div>
      </div>
    </Overlay>
  )
}
