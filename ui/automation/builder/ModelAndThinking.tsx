import type { EffortLevel } from "../../../common/records/models.ts"
import { EffortPicker, ModelPicker } from "../../chat/index.ts"
import { LabeledField } from "../fields/LabeledField.tsx"

interface ModelAndThinkingProps {
  model: string
  effort: EffortLevel | undefined
  hint?: string
  onChange: (fields: { model?: string; effort?: EffortLevel | undefined }) => void
}

export function ModelAndThinking({ model, effort, hint, onChange }: ModelAndThinkingProps) {
  return (
    <div className="pair">
      <LabeledField label="Model">
        <ModelPicker value={model} onChange={(next) => onChange({ model: next })} />
      </LabeledField>
      <LabeledField label="Thinking" hint={hint}>
        <EffortPicker
          model={model}
          value={effort}
          onChange={(next) => onChange({ effort: next ?? undefined })}
          fullWidth
        />
      </LabeledField>
    </div>
  )
}
