import type { WorkflowStep } from "../../../common/records/automation.ts"
import { stepInstructions } from "../../../common/workflows.ts"
import { LabeledField } from "../fields/LabeledField.tsx"
import { TextField } from "../fields/TextField.tsx"
import { ModelAndThinking } from "./ModelAndThinking.tsx"
import type { PatchStep } from "./StepEditorOverlay.tsx"

export function LlmStepEditor({ step, patch }: { step: WorkflowStep; patch: PatchStep }) {
  return (
    <>
      <LabeledField label="Step name">
        <TextField
          label="Step name"
          placeholder="Name this step"
          value={step.title}
          onChange={(title) => patch({ title })}
        />
      </LabeledField>
      <ModelAndThinking
        model={step.model ?? ""}
        effort={step.effort}
        hint="Options follow the model."
        onChange={patch}
      />
      <div className="mission">
        <LabeledField
          label="What this step should do"
          hint="Brief it like a teammate. Use {{input}} for the workflow's input and {{previous}} for the last step's result."
        >
          <TextField
            first
            lines={10}
            label="What this step should do"
            placeholder="Describe the task for this step…"
            value={stepInstructions(step)}
            onChange={(instructions) => patch({ instructions, systemPrompt: undefined, mission: undefined })}
          />
        </LabeledField>
      </div>
    </>
  )
}
