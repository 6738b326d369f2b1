import { ArrowDown, ArrowUp, Bot, UsersRound, X } from "lucide-react"
import { countOf } from "../../../common/countOf.ts"
import type { WorkflowStep } from "../../../common/records/automation.ts"
import { useAnsweringModelName } from "../../chat/cards/useModelName.ts"
import { IconButton } from "../../kit/index.ts"

interface StepCardProps {
  step: WorkflowStep
  index: number
  total: number
  onOpen: () => void
  onMove: (by: 1 | -1) => void
  onRemove: () => void
}

const LOOKS = {
  llm: { Icon: Bot, kind: "Step" },
  subagent: { Icon: UsersRound, kind: "Helpers" },
} satisfies Readonly<Record<WorkflowStep["type"], object>>

/** One step on the thread of a workflow. */
export function StepCard({ step, index, total, onOpen, onMove, onRemove }: StepCardProps) {
  const { type, title, model, agents = [], requiresApproval } = step
  const modelName = useAnsweringModelName(model)
  const { Icon, kind } = LOOKS[type]
  return (
    <li className="node">
      <i className="badge">{index + 1}</i>
      <button type="button" className="step-card" onClick={onOpen}>
        <span>
          <Icon className="i" />
          <b className="cut">{title}</b>
          <em>{kind}</em>
          {requiresApproval && index < total - 1 && (
            <em
              className="gate"
              title="A run in the cloud pauses here for your approval. One on this computer does not."
            >
              Checks with you
            </em>
          )}
        </span>
        <small>{type === "subagent" ? `${countOf(agents.length, "helper")} in parallel` : modelName}</small>
      </button>
      <span className="step-actions">
        <IconButton title="Move up" aria-label="Move step up" disabled={index === 0} onClick={() => onMove(-1)}>
          <ArrowUp className="i i14" />
        </IconButton>
        <IconButton
          title="Move down"
          aria-label="Move step down"
          disabled={index === total - 1}
          onClick={() => onMove(1)}
        >
          <ArrowDown className="i i14" />
        </IconButton>
        <IconButton title="Remove step" danger onClick={onRemove}>
          <X className="i i14" />
        </IconButton>
      </span>
    </li>
  )
}
