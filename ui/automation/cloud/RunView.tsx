import "./cloud.css"
import { ArrowLeft, CircleCheck, CircleX, Square, TriangleAlert } from "lucide-react"
import { Fragment, useEffect, useRef } from "react"
import { countOf } from "../../../common/countOf.ts"
import type { CloudRunProgress, CloudRunSegment } from "../../../common/records/automation.ts"
import { controlCloudRun, decideCloudRun, isRunActive } from "../../account/cloudRuns.ts"
import { MarkdownView, ToolStepList } from "../../chat/index.ts"
import { Button, cx, LoadingState, Notice, Spinner, useEscape } from "../../kit/index.ts"
import { Overlay } from "../Overlay.tsx"
import { RunApprovalCard } from "./RunApprovalCard.tsx"
import { RunSteerBox } from "./RunSteerBox.tsx"
import { creditsLabel, runDurationLabel, stepOf } from "./runTexts.ts"
import { useCloudRun } from "./useCloudRun.ts"

const RUN_STALL_MS = 120_000
const NEAR_END_PX = 80

interface RunViewProps {
  runId: string
  workflowName: string
  onClose: () => void
}

/** Watches a run on the server: its transcript, the approvals that it asks for, and notes to it. */
export function RunView({ runId, workflowName, onClose }: RunViewProps) {
  const { run, error, isGone, isBusy, act, poll } = useCloudRun(runId)
  const body = useFollowedEnd(`${run?.segments?.length} ${run?.status} ${run?.delay}`)
  const isActive = run !== null && isRunActive(run.status)
  const isStalled = run !== null && hasStalled(run, Date.now())
  const isWaiting = run?.status === "waiting"
  const stopsAtOnce = isWaiting || Boolean(run?.delay)
  const stop = () =>
    act(() => controlCloudRun(runId, "stop"), stopsAtOnce ? "Run stopped." : "Stopping after the current step.")
  // Somebody who writes to the run and presses Escape wants to go on looking at it.
  useEscape(true, onClose, { alsoInText: false })
  return (
    <Overlay from="right" label={`Run of ${workflowName}`}>
      <header className="pane-head run-head">
        <Button variant="subtle" size="sm" title="Back" onClick={onClose}>
          <ArrowLeft className="i i14" /> <span>Back</span>
        </Button>
        <div>
          <h1>{workflowName || "Run"}</h1>
          {run && <small className="cut">{metaLine(run)}</small>}
        </div>
        {run && <RunStatusPill run={run} isStalled={isStalled} />}
        {run && <RunStepBar run={run} />}
        {isActive &&
          (run.control ? (
            <small className="waits-for">
              <Spinner /> stopping at the next step…
            </small>
          ) : (
            <Button
              variant="danger"
              size="sm"
              disabled={isBusy}
              title={stopsAtOnce ? undefined : "Stop after the current step, keeping its work"}
              onClick={() => void stop()}
            >
              <Square className="i i14" /> Stop
            </Button>
          ))}
      </header>
      <div className="page" {...body}>
        <div className="column run-body">
          {isGone ? (
            <Notice kind="bad">This run is no longer available.</Notice>
          ) : (
            error && <Notice kind="bad">{error}</Notice>
          )}
          {isStalled && (
            <Notice kind="warn">
              No progress for a while. The run may have stalled — you can stop it and run again.
            </Notice>
          )}
          {run ? (
            <RunTranscript segments={shownSegments(run)} delay={run.delay} isActive={isActive && !isWaiting} />
          ) : (
            !isGone && <LoadingState />
          )}
          {isWaiting && (
            <RunApprovalCard
              runId={runId}
              run={run}
              isBusy={isBusy}
              onDecide={(approve, note) =>
                act(
                  () => decideCloudRun(runId, approve, note),
                  approve ? "Approved — carrying on." : "Sent back with your notes.",
                )
              }
            />
          )}
          {run && !isActive && <EndLine run={run} />}
        </div>
      </div>
      <RunSteerBox runId={runId} isDisabled={!isActive} isOver={run !== null && !isActive} onSent={() => void poll()} />
    </Overlay>
  )
}

/** The result that waits for approval stands on its card. */
function shownSegments({ status, segments = [], awaiting_output }: CloudRunProgress): readonly CloudRunSegment[] {
  const last = segments.at(-1)
  const isOnCard = status === "waiting" && last?.kind === "text" && last.text === awaiting_output
  return isOnCard ? segments.slice(0, -1) : segments
}

const hasStalled = ({ status, progress_at }: CloudRunProgress, now: number): boolean =>
  status === "running" && progress_at !== null && now - Date.parse(progress_at) > RUN_STALL_MS

function metaLine(run: CloudRunProgress): string {
  const step = stepOf(run)
  return [
    step && [step, run.step_title].filter(Boolean).join(" · "),
    runDurationLabel(run.started_at, run.finished_at),
    run.credits_charged > 0 && `${creditsLabel(run.credits_charged)} credits`,
    run.is_cost_unknown && "cost unknown",
    run.tool_calls > 0 && countOf(run.tool_calls, "action"),
  ]
    .filter(Boolean)
    .join(" · ")
}

const RUN_STATUS_TONES = {
  waiting: "text-warn",
  queued: "text-accent-ink",
  running: "text-accent-ink",
  succeeded: "text-ok",
  failed: "text-bad",
  canceled: "text-ink-3",
}

function RunStatusPill({ run: { status }, isStalled }: { run: CloudRunProgress; isStalled: boolean }) {
  return (
    <em className={cx("run-pill", isStalled ? "text-warn" : RUN_STATUS_TONES[status])}>
      {isStalled ? <TriangleAlert className="i i12" /> : isRunActive(status) && <i className="dot pulse" />}
      {isStalled ? "stalled" : status}
    </em>
  )
}

function RunStepBar({ run }: { run: CloudRunProgress }) {
  const { status, step_index, step_total } = run
  if (!step_total) return null
  const done = status === "succeeded" ? step_total : step_index
  return (
    <span className="step-bar" role="img" aria-label={stepOf(run)} title={stepOf(run)}>
      {Array.from({ length: step_total }, (_none, index) => (
        <i
          // biome-ignore lint/suspicious/noArrayIndexKey: the steps of a run are numbered
          key={index}
          className={cx({
            done: index < done,
            active: index === step_index && isRunActive(status),
            waits: status === "waiting",
          })}
        />
      ))}
    </span>
  )
}

interface RunTranscriptProps {
  segments: readonly CloudRunSegment[]
  delay: string | undefined
  isActive: boolean
}

function RunTranscript({ segments, delay, isActive }: RunTranscriptProps) {
  const waitsFor = delay || (isActive && segments.length === 0 && "Starting…")
  return (
    <>
      {segments.map((segment, index) => {
        // The transcript only grows.
        const key = `${index} ${segment.kind}`
        return (
          <Fragment key={key}>
            {segment.step && segment.step !== segments[index - 1]?.step && <h2 className="run-step">{segment.step}</h2>}
            {segment.kind === "text" && <MarkdownView text={segment.text} />}
            {segment.kind === "tools" && <ToolStepList title={segment.title} steps={segment.steps} />}
          </Fragment>
        )
      })}
      {waitsFor && (
        <p className="hint waits-for">
          <Spinner /> <span>{waitsFor}</span>
        </p>
      )}
    </>
  )
}

function EndLine({ run: { status, error, started_at, finished_at } }: { run: CloudRunProgress }) {
  const isOk = status === "succeeded"
  const Icon = isOk ? CircleCheck : CircleX
  const text = isOk ? "Finished." : error || (status === "canceled" ? "Stopped." : "Failed.")
  return (
    <p className={cx("end-line", RUN_STATUS_TONES[status])}>
      <Icon className="i" />
      <span>{text}</span>
      <time>{runDurationLabel(started_at, finished_at)}</time>
    </p>
  )
}

/** Keeps the end of a growing text in view, until the user scrolls away from it. */
function useFollowedEnd(content: string) {
  const ref = useRef<HTMLDivElement>(null)
  const isFollowing = useRef(true)
  // biome-ignore lint/correctness/useExhaustiveDependencies: `content` says that there is more to see
  useEffect(() => {
    if (isFollowing.current) ref.current?.scrollTo({ top: ref.current.scrollHeight })
  }, [content])
  const onScroll = () => {
    const element = ref.current
    if (!element) return
    isFollowing.current = element.scrollHeight - element.scrollTop - element.clientHeight < NEAR_END_PX
  }
  return { ref, onScroll }
}
