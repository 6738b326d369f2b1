import type { CloudRunProgress, CloudRunStatus, WorkflowStep } from "../../../common/records/automation.ts"
import { isoTime } from "./isoTime.ts"

const DEMO_STEP_SECONDS = 6
const STEP_MS = DEMO_STEP_SECONDS * 1000

/** Nothing drives it: where it stands follows from the time that it has been running. */
export interface SimulatedRun {
  readonly id: string
  readonly routineId: string
  readonly steps: readonly WorkflowStep[]
  readonly startedAt: number
  /** How long it had run by `since`. */
  readonly ranMs: number
  /** When it was last started, steered, held or let go on. */
  readonly since: number
  readonly heldBy: "pause" | "stop" | null
  /** The approvals of the steps before this index have been given. */
  readonly approvedUpTo: number
  /** What the user has said, by the step that reads it. */
  readonly notes: readonly { readonly stepIndex: number; readonly text: string }[]
}

export function positionOf(run: SimulatedRun, now: number) {
  const last = run.steps.length - 1
  const gate = run.steps.findIndex((step, index) => step.requiresApproval && index >= run.approvedUpTo && index < last)
  const limitMs = ((gate < 0 ? last : gate) + 1) * STEP_MS
  const ranMs = Math.min(limitMs, run.ranMs + (run.heldBy ? 0 : now - run.since))
  const stepIndex = Math.min(Math.floor(ranMs / STEP_MS), gate < 0 ? last : gate)
  const atLimit = gate < 0 ? "succeeded" : "waiting"
  const status: CloudRunStatus = run.heldBy === "stop" ? "canceled" : ranMs < limitMs ? "running" : atLimit
  return { ranMs, stepIndex, secondsIntoStep: ranMs / 1000 - stepIndex * DEMO_STEP_SECONDS, status }
}

export function progressOf(run: SimulatedRun, now: number): CloudRunProgress {
  const { ranMs, stepIndex, secondsIntoStep, status } = positionOf(run, now)
  const title = run.steps[stepIndex]?.title ?? null
  const doneSteps = run.steps.slice(0, secondsIntoStep >= DEMO_STEP_SECONDS ? stepIndex + 1 : stepIndex)
  const segments = doneSteps.map((step, index) => {
    const notes = run.notes
      .filter((note) => note.stepIndex === index)
      .map(({ text }) => ` It has read your note: ${text}`)
    const text = `“${step.title}” is done. This is a demonstration, so no model was asked.${notes.join("")}`
    return { kind: "text", step: `Step ${index + 1} · ${step.title}`, text } as const
  })
  const output = segments.at(-1)?.text ?? null
  const isOver = status === "succeeded" || status === "canceled"
  const reachedAt = isoTime(run.since + ranMs - run.ranMs)
  return {
    id: run.id,
    status,
    created_at: isoTime(run.startedAt),
    started_at: isoTime(run.startedAt),
    finished_at: isOver ? reachedAt : null,
    progress_at: reachedAt,
    step_index: stepIndex,
    step_total: run.steps.length,
    step_title: title,
    control: run.heldBy === "pause" ? "pause" : null,
    awaiting_step_title: status === "waiting" ? title : null,
    awaiting_output: status === "waiting" ? output : null,
    output_preview: isOver ? output : null,
    output_text: output,
    segments,
    error: null,
    trigger_reason: "manual",
    iteration: 1,
    credits_charged: 0,
    tool_calls: 0,
  }
}
