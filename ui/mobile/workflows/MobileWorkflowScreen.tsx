import { Play, Trash2 } from "lucide-react"
import { useState } from "react"
import { countOf } from "../../../common/countOf.ts"
import type { Workflow, WorkflowRun } from "../../../common/records/automation.ts"
import { CloudRunStatusIcon } from "../../automation/cloud/CloudRunStatusIcon.tsx"
import { resultText } from "../../automation/cloud/resultText.ts"
import { runWorkflowInCloud } from "../../automation/cloud/runWorkflowInCloud.ts"
import { useCloudRuns } from "../../automation/cloud/useCloudRuns.ts"
import { factsLine } from "../../kit/display/facts.ts"
import { cx, TextBox } from "../../kit/index.ts"
import { useAppStore } from "../../state/store.ts"
import { useUnsaved } from "../../state/unsaved/useUnsaved.ts"
import {
  BottomSheet,
  LoadingPane,
  MobileButton,
  MobileHeader,
  MobileIconButton,
  MobileListRow,
  MobileScreen,
  useConfirmSheet,
} from "../kit/index.ts"
import { useMobileNav } from "../mobileNav.ts"
import { ShortAge } from "../ShortAge.tsx"
import { MobileRunScreen } from "./MobileRunScreen.tsx"
import { runStatusClass, runStatusLabel } from "./runLabels.ts"

const FIRST_LOOK_MS = 1_500

/** The run goes on when its screen is left, and shows its steps there. */
const unwatched = {
  callbacks: { onToolBegin: () => undefined, onToolEnd: () => undefined },
  isAborted: () => false,
}

/** A workflow as it was when it was opened, and its runs on the server. */
export function MobileWorkflowScreen({ workflow }: { workflow: Workflow }) {
  const { id, name, description, steps } = workflow
  const { pop } = useMobileNav()
  const { runs, isLoading, problem, reload } = useCloudRuns(id)
  const [isStarting, setIsStarting] = useState(false)
  const [confirmation, openConfirm] = useConfirmSheet()
  const start = (input: string) => {
    setIsStarting(false)
    const { pushToast, models, orAllModels: orAll } = useAppStore.getState()
    pushToast({ kind: "success", text: `“${name}” is running in the cloud — watch it here.` })
    const timezone = Intl.DateTimeFormat().resolvedOptions().timeZone
    void runWorkflowInCloud(workflow, input, { models, orAll, timezone, ...unwatched }).then(({ ok, error }) => {
      if (!ok && error) pushToast({ kind: "warn", text: error })
      void reload()
    })
    setTimeout(() => void reload(), FIRST_LOOK_MS)
  }
  const askToDelete = () =>
    openConfirm({
      title: `Delete “${name}”?`,
      body: "The workflow, its schedule and the output of all its runs are deleted. This cannot be undone.",
      confirmLabel: "Delete",
      danger: true,
      onConfirm: () =>
        void useAppStore
          .getState()
          .deleteWorkflow(id)
          .then(({ ok }) => ok && pop()),
    })
  return (
    <MobileScreen
      bar={
        <MobileHeader
          title={name}
          sub={countOf(steps.length, "step")}
          onBack={pop}
          actions={
            <>
              <MobileIconButton label="Delete workflow" onClick={askToDelete}>
                <Trash2 className="i i20" />
              </MobileIconButton>
              <MobileIconButton label="Run now" tone="accent" onClick={() => setIsStarting(true)}>
                <Play className="i i20" />
              </MobileIconButton>
            </>
          }
        />
      }
    >
      {description && <p className="phone-text">{description}</p>}
      <h2 className="phone-heading">Steps</h2>
      <ol className="phone-steps">
        {steps.map((step) => (
          <li key={step.id}>{step.title || step.type}</li>
        ))}
      </ol>
      <h2 className="phone-heading">Runs</h2>
      {isLoading && <LoadingPane label="Loading runs…" />}
      {!isLoading && runs.length === 0 && <p className="phone-text">{problem || "No runs yet — tap ▶ to fire one."}</p>}
      <div className="phone-list">
        {runs.map((run) => (
          <RunRow key={run.id} run={run} />
        ))}
      </div>
      <BottomSheet open={isStarting} onClose={() => setIsStarting(false)} title={`Run “${name}”`}>
        <RunForm workflowId={id} onStart={start} />
      </BottomSheet>
      {confirmation}
    </MobileScreen>
  )
}

function RunRow({ run }: { run: WorkflowRun }) {
  const { id, status, delay, output_preview, error, trigger_reason, created_at } = run
  const { push } = useMobileNav()
  return (
    <MobileListRow
      icon={<CloudRunStatusIcon status={status} />}
      title={<span className={cx(runStatusClass(status))}>{runStatusLabel(status)}</span>}
      sub={factsLine([delay, resultText(output_preview ?? ""), error]) || trigger_reason}
      trailing={<ShortAge at={created_at} />}
      onClick={() => push(`run:${id}`, <MobileRunScreen runId={id} />)}
    />
  )
}

const NO_INPUT = { text: "" }

function RunForm({ workflowId, onStart }: { workflowId: string; onStart: (input: string) => void }) {
  const { form, change, discard } = useUnsaved(`run:new:${workflowId}`, NO_INPUT)
  const start = () => {
    onStart(form.text.trim())
    discard()
  }
  return (
    <div className="sheet-form">
      <label className="field area">
        <TextBox
          data-autofocus
          rows={3}
          aria-label="Input"
          placeholder="Optional input for this run — whatever {{input}} should mean this time"
          value={form.text}
          onChange={({ currentTarget }) => change({ text: currentTarget.value })}
        />
      </label>
      <MobileButton onClick={start}>
        <Play className="i" /> Run in the cloud
      </MobileButton>
    </div>
  )
}
