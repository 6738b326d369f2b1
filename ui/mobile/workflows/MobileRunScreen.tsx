import { Check, Square, X } from "lucide-react"
import { useCallback, useEffect, useRef, useState } from "react"
import { messageOf } from "../../../common/failure.ts"
import type { CloudRunProgress } from "../../../common/records/automation.ts"
import { controlCloudRun, decideCloudRun, fetchRunProgress, isRunActive } from "../../account/cloudRuns.ts"
import { MarkdownView } from "../../chat/index.ts"
import { Notice, Spinner } from "../../shell/kit/index.ts"
import { useAppStore } from "../../state/store.ts"
import { MobileButton, MobileHeader, MobileIconButton, MobileLoading, MobileScreen } from "../kit/index.ts"
import { useMobileNav } from "../mobileNav.ts"
import { runStatusLabel } from "./runLabels.ts"

type Act = (action: () => Promise<CloudRunProgress>) => void

/** Follows a run on the server, and lets the user decide about a step that is held. */
export function MobileRunScreen({ runId }: { runId: string }) {
  const { pop } = useMobileNav()
  const { run, isBusy, act } = useRun(runId)
  const canStop = run && isRunActive(run.status) && run.status !== "waiting"
  return (
    <MobileScreen
      bar={
        <MobileHeader
          title="Run"
          sub={run ? headLine(run) : undefined}
          onBack={pop}
          actions={
            canStop && (
              <MobileIconButton label="Stop this run" onClick={() => act(() => controlCloudRun(runId, "stop"))}>
                {isBusy ? <Spinner /> : <Square className="i i20" />}
              </MobileIconButton>
            )
          }
        />
      }
    >
      {run ? <RunBody run={run} isBusy={isBusy} act={act} /> : <MobileLoading />}
    </MobileScreen>
  )
}

const RELOAD_MS = 3_000

const warn = (error: unknown) => useAppStore.getState().pushToast({ kind: "warn", text: messageOf(error) })

function useRun(runId: string) {
  const [run, setRun] = useState<CloudRunProgress | null>(null)
  const [isBusy, setIsBusy] = useState(false)
  const isActing = useRef(false)

  useEffect(() => {
    let timer: ReturnType<typeof setTimeout> | undefined
    let isGone = false
    const load = async () => {
      try {
        const now = await fetchRunProgress(runId)
        if (isGone) return
        setRun(now)
        if (isRunActive(now.status)) timer = setTimeout(load, RELOAD_MS)
      } catch (error) {
        if (!isGone) warn(error)
      }
    }
    void load()
    return () => {
      isGone = true
      clearTimeout(timer)
    }
  }, [runId])

  const act = useCallback<Act>((action) => {
    if (isActing.current) return
    isActing.current = true
    setIsBusy(true)
    action()
      .then(setRun, warn)
      .finally(() => {
        isActing.current = false
        setIsBusy(false)
      })
  }, [])
  return { run, isBusy, act }
}

function headLine({ status, step_index, step_total }: CloudRunProgress): string {
  const label = runStatusLabel(status)
  const step = Math.min(step_index + 1, step_total)
  return status === "running" && step_total > 0 ? `${label} · step ${step} of ${step_total}` : label
}

interface RunBodyProps {
  run: CloudRunProgress
  isBusy: boolean
  act: Act
}

function RunBody({ run, isBusy, act }: RunBodyProps) {
  const { status, step_title, error, output_text } = run
  return (
    <div className="phone-run">
      {status === "running" && (
        <p className="phone-working">
          <Spinner /> {step_title || "Working…"}
        </p>
      )}
      {status === "waiting" && <HeldStep run={run} isBusy={isBusy} act={act} />}
      {error && <Notice kind="bad">{error}</Notice>}
      {output_text && <MarkdownView text={output_text} />}
      {!output_text && !error && !isRunActive(status) && (
        <p className="phone-text">This run produced no text output.</p>
      )}
    </div>
  )
}

function HeldStep({ run, isBusy, act }: RunBodyProps) {
  const { id, awaiting_step_title, awaiting_output } = run
  const [note, setNote] = useState("")
  const decide = (approve: boolean) => act(() => decideCloudRun(id, approve, note.trim() || undefined))
  return (
    <section className="phone-held">
      <h2>{awaiting_step_title ? `Held for your approval — ${awaiting_step_title}` : "Held for your approval"}</h2>
      {awaiting_output && (
        <div className="held-output">
          <MarkdownView text={awaiting_output} />
        </div>
      )}
      <label className="field area">
        <textarea
          rows={2}
          aria-label="Note"
          placeholder="Optional note — a rejection continues the run with this as the instruction"
          value={note}
          onChange={({ currentTarget }) => setNote(currentTarget.value)}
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
