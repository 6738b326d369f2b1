import { Check, Square, X } from "lucide-react"
import type { CloudRunProgress } from "../../../common/records/automation.ts"
import { controlCloudRun, decideCloudRun, isRunActive } from "../../account/cloudRuns.ts"
import { heldStepKey, NO_NOTE } from "../../automation/cloud/RunApprovalCard.tsx"
import { useCloudRun } from "../../automation/cloud/useCloudRun.ts"
import { MarkdownView } from "../../chat/index.ts"
import { Notice, Spinner, TextBox } from "../../kit/index.ts"
import { useUnsaved } from "../../state/unsaved/useUnsaved.ts"
import { LoadingPane, MobileButton, MobileHeader, MobileIconButton, MobileScreen } from "../kit/index.ts"
import { useMobileNav } from "../mobileNav.ts"
import { runStatusLabel } from "./runLabels.ts"

const POLL_MS = 3_000

/** Follows a run on the server, and lets the user decide about a step that is held. */
export function MobileRunScreen({ runId }: { runId: string }) {
  const { pop } = useMobileNav()
  const { run, error, isBusy, act } = useCloudRun(runId, POLL_MS)
  const decide = (approve: boolean, note: string) =>
    act(
      () => decideCloudRun(runId, approve, note || undefined),
      approve ? "Approved — carrying on." : note ? "Sent back with your notes." : "Run stopped.",
    )
  return (
    <MobileScreen
      bar={
        <MobileHeader
          title="Run"
          sub={run ? headLine(run) : undefined}
          onBack={pop}
          actions={
            run &&
            isRunActive(run.status) && (
              <MobileIconButton
                label="Stop this run"
                onClick={() =>
                  void act(
                    () => controlCloudRun(runId, "stop"),
                    run.delay || run.status === "waiting" ? "Run stopped." : "Stopping after the current step.",
                  )
                }
              >
                {isBusy ? <Spinner /> : <Square className="i i20" />}
              </MobileIconButton>
            )
          }
        />
      }
    >
      {error && <Notice kind="bad">{error}</Notice>}
      {run ? <RunBody runId={runId} run={run} isBusy={isBusy} onDecide={decide} /> : !error && <LoadingPane />}
    </MobileScreen>
  )
}

function headLine({ status, step_index, step_total }: CloudRunProgress): string {
  const label = runStatusLabel(status)
  const step = Math.min(step_index + 1, step_total)
  return status === "running" && step_total > 0 ? `${label} · step ${step} of ${step_total}` : label
}

interface RunBodyProps {
  runId: string
  run: CloudRunProgress
  isBusy: boolean
  onDecide: (approve: boolean, note: string) => Promise<boolean>
}

function RunBody(props: RunBodyProps) {
  const { status, step_title, delay, error, output_text, awaiting_output } = props.run
  return (
    <div className="phone-run">
      {status === "running" && (
        <p className="phone-working">
          <Spinner /> {delay || step_title || "Working…"}
        </p>
      )}
      {status === "waiting" && <HeldStep {...props} />}
      {error && <Notice kind="bad">{error}</Notice>}
      {output_text && output_text !== awaiting_output && <MarkdownView text={output_text} />}
      {!output_text && !error && !isRunActive(status) && (
        <p className="phone-text">This run produced no text output.</p>
      )}
    </div>
  )
}

function HeldStep({ runId, run, isBusy, onDecide }: RunBodyProps) {
  const { awaiting_step_title, awaiting_output } = run
  const { form, change, save } = useUnsaved(heldStepKey(runId, run), NO_NOTE)
  const decide = (approve: boolean) =>
    void save(async () => ((await onDecide(approve, form.text.trim())) ? form : null))
  return (
    <section className="phone-held">
      <h2>{awaiting_step_title ? `Held for your approval — ${awaiting_step_title}` : "Held for your approval"}</h2>
      {awaiting_output && (
        <div className="held-output">
          <MarkdownView text={awaiting_output} />
        </div>
      )}
      <label className="field area">
        <TextBox
          rows={2}
          aria-label="Note"
          placeholder="Optional note — a rejection continues the run with this as the instruction"
          value={form.text}
          onChange={({ currentTarget }) => change({ text: currentTarget.value })}
        />
      </label>
      <footer>
        <MobileButton busy={isBusy} onClick={() => decide(true)}>
          <Check className="i" /> Approve
        </MobileButton>
        <MobileButton tone="danger" busy={isBusy} onClick={() => decide(false)}>
          <X className="i" /> Reject
        </MobileButton>
      </footer>
    </section>
  )
}
