import { Plus, X } from "lucide-react"
import type { WorkflowHelper, WorkflowStep } from "../../../common/records/automation.ts"
import { Button, IconButton, SectionLabel, Toggle } from "../../kit/index.ts"
import { LabeledField } from "../fields/LabeledField.tsx"
import { NameInput } from "../fields/NameInput.tsx"
import { TextField } from "../fields/TextField.tsx"
import { ModelAndThinking } from "./ModelAndThinking.tsx"
import { newHelper } from "./newStep.ts"
import type { PatchStep } from "./StepEditorOverlay.tsx"

export function HelperTeamStepEditor({ step, patch }: { step: WorkflowStep; patch: PatchStep }) {
  const { title, sharedInstructions, agents = [], synthesize } = step
  const patchHelper = (id: string, fields: Partial<WorkflowHelper>) =>
    patch({ agents: agents.map((helper) => (helper.id === id ? { ...helper, ...fields } : helper)) })
  return (
    <>
      <LabeledField label="Step name">
        <TextField
          label="Step name"
          placeholder="Name this step"
          value={title}
          onChange={(name) => patch({ title: name })}
        />
      </LabeledField>
      <LabeledField label="Shared instructions" hint="Context given to every helper below — the common task.">
        <TextField
          first
          lines={3}
          label="Shared instructions"
          placeholder="Look into…"
          value={sharedInstructions ?? ""}
          onChange={(text) => patch({ sharedInstructions: text || undefined })}
        />
      </LabeledField>
      <section>
        <div className="section-head">
          <SectionLabel>Helpers ({agents.length}) — they work in parallel</SectionLabel>
          <Button
            variant="ghost"
            size="sm"
            onClick={() => patch({ agents: [...agents, newHelper(agents.length + 1)] })}
          >
            <Plus className="i i14" /> Add helper
          </Button>
        </div>
        {agents.length === 0 && <p className="hint">No helpers yet — add one.</p>}
        <div className="helpers">
          {agents.map((helper, position) => (
            <HelperCard
              key={helper.id}
              helper={helper}
              position={position + 1}
              patch={(fields) => patchHelper(helper.id, fields)}
              onRemove={
                agents.length > 1 ? () => patch({ agents: agents.filter(({ id }) => id !== helper.id) }) : undefined
              }
            />
          ))}
        </div>
        <Toggle
          checked={synthesize === true}
          onChange={(isOn) => patch({ synthesize: isOn })}
          label={
            <>
              Combine results into one summary
              <small>A final pass merges every helper's findings into a single document.</small>
            </>
          }
        />
      </section>
    </>
  )
}

interface HelperCardProps {
  helper: WorkflowHelper
  /** Counts from 1. */
  position: number
  patch: (fields: Partial<WorkflowHelper>) => void
  /** Absent for the only helper. */
  onRemove: (() => void) | undefined
}

function HelperCard({ helper: { name, model, effort, instructions }, position, patch, onRemove }: HelperCardProps) {
  return (
    <article className="helper">
      <header>
        <NameInput
          label="Helper name"
          placeholder={`Helper ${position}`}
          value={name}
          onChange={(next) => patch({ name: next })}
        />
        {onRemove && (
          <IconButton title="Remove helper" onClick={onRemove}>
            <X className="i i14" />
          </IconButton>
        )}
      </header>
      <ModelAndThinking model={model} effort={effort} onChange={patch} />
      <TextField
        lines={4}
        label={`Instructions for ${name || `helper ${position}`}`}
        placeholder={`What should ${name || `helper ${position}`} look into and report back?`}
        value={instructions}
        onChange={(text) => patch({ instructions: text })}
      />
    </article>
  )
}
