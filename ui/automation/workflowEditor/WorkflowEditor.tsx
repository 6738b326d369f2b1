import { AnimatePresence } from "framer-motion"
import { Copy, FlaskConical, Trash2 } from "lucide-react"
import { useEffect, useState } from "react"
import type { Workflow, WorkflowStep } from "../../../common/records/automation.ts"
import { Button, IconButton, SegmentedControl } from "../../shell/kit/index.ts"
import { useAppStore } from "../../state/store.ts"
import { StepEditorOverlay } from "../builder/StepEditorOverlay.tsx"
import { SaveButton } from "../SaveButton.tsx"
import type { Ask } from "../useConfirmation.tsx"
import { useDraft } from "../useDraft.ts"
import { BuildTab } from "./BuildTab.tsx"
import { WorkflowTestRun } from "./WorkflowTestRun.tsx"

interface WorkflowEditorProps {
  workflow: Workflow
  ask: Ask
  onDirtyChange: (edited: { readonly id: string; readonly isDirty: boolean }) => void
  onDuplicate: (draft: Workflow) => void
}

/** Shows one workflow for good: give it a key. */
export function WorkflowEditor({ workflow, ask, onDirtyChange, onDuplicate }: WorkflowEditorProps) {
  const { id } = workflow
  const { saveWorkflow, deleteWorkflow } = useAppStore.getState()
  const { draft, isDirty: isEdited, patch } = useDraft(workflow)
  // The list shows a workflow as saved even when the disk refused it.
  const [isUnstored, setIsUnstored] = useState(false)
  const isDirty = isEdited || isUnstored
  const [tab, setTab] = useState<"build" | "runs">("build")
  const [openStepId, setOpenStepId] = useState<string | null>(null)
  const [isTesting, setIsTesting] = useState(false)
  const { steps } = draft
  const openIndex = steps.findIndex((step) => step.id === openStepId)
  const openStep = steps[openIndex]

  useEffect(() => onDirtyChange({ id, isDirty }), [id, isDirty, onDirtyChange])

  const save = async () => {
    const { ok } = await saveWorkflow(draft)
    setIsUnstored(!ok)
  }
  const setSteps = (next: readonly WorkflowStep[]) => patch({ steps: next })
  const confirmDelete = () =>
    ask({
      title: `Delete “${draft.name}”?`,
      message:
        "This permanently deletes the workflow — and, if it has one, its cloud automation and run output. This cannot be undone.",
      confirmLabel: "Delete",
      onConfirm: () => void deleteWorkflow(id),
    })

  return (
    <section className="editor">
      <header className="pane-head">
        <input
          className="name"
          aria-label="Workflow name"
          placeholder="Workflow name"
          title={draft.name}
          value={draft.name}
          onChange={({ currentTarget }) => patch({ name: currentTarget.value })}
        />
        <SegmentedControl
          label="View"
          value={tab}
          onChange={setTab}
          options={[
            { value: "build", label: "Build" },
            { value: "runs", label: "Runs" },
          ]}
        />
        <Button
          variant="subtle"
          size="sm"
          disabled={steps.length === 0}
          title={steps.length === 0 ? "Add a step first" : "Run it here, on this machine, without saving a schedule"}
          onClick={() => setIsTesting(!isTesting)}
        >
          <FlaskConical className="i i14" /> Test run
        </Button>
        <IconButton title="Duplicate workflow" onClick={() => onDuplicate(draft)}>
          <Copy className="i" />
        </IconButton>
        <IconButton title="Delete workflow" onClick={confirmDelete}>
          <Trash2 className="i" />
        </IconButton>
        <SaveButton isDirty={isDirty} onSave={() => void save()} />
      </header>
      <div className="page">
        {tab === "build" && (
          <BuildTab draft={draft} patch={patch} ask={ask} onOpenStep={setOpenStepId}>
            {null}
          </BuildTab>
        )}
      </div>
      <AnimatePresence>
        {isTesting && <WorkflowTestRun key="test" workflow={draft} onClose={() => setIsTesting(false)} />}
        {openStep && (
          <StepEditorOverlay
            key="step"
            step={openStep}
            index={openIndex}
            total={steps.length}
            isDirty={isDirty}
            patch={(fields) => setSteps(steps.map((step) => (step === openStep ? { ...step, ...fields } : step)))}
            onBack={() => setOpenStepId(null)}
            onGo={(by) => setOpenStepId(steps[openIndex + by]?.id ?? openStepId)}
            onSave={() => void save()}
          />
        )}
      </AnimatePresence>
    </section>
  )
}
