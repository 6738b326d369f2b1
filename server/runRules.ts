import type { CloudRunProgress, CloudRunSegment } from "../common/records/automation.ts"
import type { ServerStep } from "../common/workflowSteps.ts"

/** What a run needs to go on, beside what its record shows. It is kept after every step. */
export interface RunState {
  readonly steps: readonly ServerStep[]
  readonly input: string
  readonly previous: string
  readonly variables: Readonly<Record<string, string>>
  /** What the user said since the last step began; the next one reads it. */
  readonly notes: readonly string[]
  /** The schedule started it, or the first of its rounds. */
  readonly isScheduled: boolean
}

export interface Run {
  readonly progress: CloudRunProgress
  readonly state: RunState
}

const previewCharacters = 400

export const isFinished = ({ status }: CloudRunProgress): boolean =>
  status === "succeeded" || status === "failed" || status === "canceled"

/** Whether the next step may begin. A paused run stands between two steps. */
export const mayGoOn = ({ status, control }: CloudRunProgress): boolean => status === "running" && control !== "pause"

export function started({ progress, state }: Run, at: string): Run {
  const step = state.steps[progress.step_index]
  const fields = { status: "running", started_at: progress.started_at ?? at, progress_at: at } as const
  return { progress: { ...progress, ...fields, step_title: step?.title ?? null }, state }
}

/** What stands over the present step in the transcript. */
export const stepName = ({ progress: { step_index }, state }: Run): string =>
  [`Step ${step_index + 1}`, state.steps[step_index]?.title].filter(Boolean).join(" · ")

/** The run after its present step gave an output. */
export function afterStep({ progress, state }: Run, output: string, at: string): Run {
  const step = state.steps[progress.step_index]!
  const isLast = progress.step_index === state.steps.length - 1
  const next: RunState = {
    ...state,
    previous: output,
    variables: step.outputVar ? { ...state.variables, [step.outputVar]: output } : state.variables,
  }
  const said: CloudRunSegment = { kind: "text", text: output, step: stepName({ progress, state }) }
  const told: CloudRunProgress = {
    ...progress,
    progress_at: at,
    segments: [...progress.segments, said],
    output_text: output,
  }
  if (progress.control === "stop") return { progress: finished(told, "canceled", at), state: next }
  if (isLast) return { progress: finished(told, "succeeded", at), state: next }
  if (step.requiresApproval) {
    const held = { status: "waiting", awaiting_step_title: step.title, awaiting_output: output, control: null } as const
    return { progress: { ...told, ...held }, state: next }
  }
  return { progress: toNextStep(told, next), state: next }
}

function toNextStep(progress: CloudRunProgress, { steps }: RunState): CloudRunProgress {
  const step_index = progress.step_index + 1
  return { ...progress, step_index, step_title: steps[step_index]?.title ?? null }
}

export function finished(
  progress: CloudRunProgress,
  status: "succeeded" | "failed" | "canceled",
  at: string,
  error: string | null = null,
): CloudRunProgress {
  return {
    ...progress,
    status,
    error,
    control: null,
    delay: undefined,
    finished_at: at,
    progress_at: at,
    awaiting_step_title: null,
    awaiting_output: null,
    output_preview: progress.output_text?.slice(0, previewCharacters) ?? null,
  }
}

interface Decision {
  readonly approve: boolean
  readonly note?: string | undefined
}

/** A rejection without a note ends a waiting run. Otherwise it goes on, and the next step reads the note. */
export function decided({ progress, state }: Run, { approve, note }: Decision, at: string): Run {
  if (!approve && !note) return { progress: finished(progress, "canceled", at), state }
  const awaited = { awaiting_step_title: null, awaiting_output: null, status: "running", progress_at: at } as const
  return {
    progress: toNextStep({ ...progress, ...awaited }, state),
    state: note ? { ...state, notes: [...state.notes, note] } : state,
  }
}

/** What the present step is told when it was broken off, as by a quit, and begins anew: it must not write things twice. */
export function writtenBefore(run: Run): string {
  const step = stepName(run)
  const calls = run.progress.segments.flatMap((one) => (one.kind === "tools" && one.step === step ? one.steps : []))
  const written = calls.filter(({ name, status }) => name === "cloud_write" && status === "done")
  if (written.length === 0) return ""
  const lines = written.map(({ label, output }) => `- ${label}: ${output}`)
  return `This step was interrupted and begins anew. What it had written by then is there. Do not create it again; to change it, write it by its id:\n${lines.join("\n")}`
}

/** What the next step is told of what the user said meanwhile. */
export const saidIn = (notes: readonly string[]): string =>
  notes.length > 0 ? `Note from the user:\n${notes.join("\n\n")}` : ""
