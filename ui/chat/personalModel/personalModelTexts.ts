import { countOf } from "../../../common/countOf.ts"
import type { ImprovementJob, ImprovementReport, PersonalModelRecord } from "../../../common/records/personalModel.ts"

/** What a model has learned so far, in one line. */
export function personalModelLearningSummary({
  improving_now,
  ready,
  items_new,
  items_trained,
}: PersonalModelRecord): string {
  if (improving_now) return "Improving right now…"
  if (!ready && items_new === 0) return "Brand new — share something to teach it."
  if (!ready) return `Has ${countOf(items_new, "thing")} to learn from at its next improvement.`
  const waiting = items_new > 0 ? ` — ${items_new} more waiting.` : "."
  return `Has learned from ${countOf(items_trained, "thing")} you shared${waiting}`
}

// ---- the improvement that runs now ----

interface ImprovementText {
  readonly title: string
  readonly line: string
}

const waking: ImprovementText = {
  title: "Loading your model…",
  line: "Bringing the backbone and its memory online.",
}

const stages: Readonly<Record<string, ImprovementText>> = {
  queued: { title: "Getting ready to improve…", line: "Setting up this round of learning." },
  starting: { title: "Getting ready to improve…", line: "Warming everything up." },
  waking,
  reading: { title: "Reading what you shared…", line: "Measuring how much is genuinely new to it." },
  learning: { title: "Learning…", line: "Weaving your material into the weights." },
  practicing: { title: "Practicing your rules…", line: "Rehearsing until the rule holds on its own." },
  checking: { title: "Double-checking its work…", line: "A new version only ships if it measures better." },
  consolidating: { title: "Consolidating…", line: "Refreshing what it knows across all its skills." },
  publishing: { title: "Publishing the new generation…", line: "Swapping the improved model into serving." },
}

const MINUTE_MS = 60_000
const FAILURE_SHOWN_MS = 15 * MINUTE_MS
const SUCCESS_SHOWN_MS = 2 * MINUTE_MS

const ended: readonly string[] = ["succeeded", "failed", "canceled"]

export const isActive = ({ status }: ImprovementJob): boolean => !ended.includes(status)

/** Null for one that ended too long ago to be news. `wasWatched`: it was seen at work. */
export function improvementText(job: ImprovementJob, wasWatched: boolean, now: number): ImprovementText | null {
  if (isActive(job)) return Object.hasOwn(stages, job.stage) ? stages[job.stage]! : waking
  const shownMs = job.status === "failed" ? FAILURE_SHOWN_MS : SUCCESS_SHOWN_MS
  if (!wasWatched && !(now - Date.parse(job.finished_at ?? "") < shownMs)) return null
  if (job.status === "succeeded") {
    const version = job.result?.version
    return {
      title: `Done — ${version === undefined ? "your model improved" : `now generation ${version}`}`,
      line: "Everything it just learned is live in the weights.",
    }
  }
  if (job.status === "canceled") {
    return {
      title: "Improvement stopped",
      line: "Nothing you taught it was lost — the next improvement picks it up again.",
    }
  }
  return {
    title: "It couldn't finish this time",
    line: `${job.error || "Something went wrong during this round."} Your material is saved — it will try again at the next improvement.`,
  }
}

/** "59s", "2m 05s" */
export function elapsedText({ started_at, created_at }: ImprovementJob, now: number): string {
  const seconds = Math.max(0, Math.floor((now - Date.parse(started_at ?? created_at)) / 1000))
  return seconds < 60 ? `${seconds}s` : `${Math.floor(seconds / 60)}m ${String(seconds % 60).padStart(2, "0")}s`
}

// ---- the one that ran overnight ----

export function reportText({ items, gain_nats: gain, version }: ImprovementReport): string {
  const learned =
    items.length > 0 ? `It absorbed ${countOf(items.length, "thing")} you shared` : "It improved overnight"
  const better =
    typeof gain === "number" ? ` and got ${gain < 0 ? "" : "+"}${gain.toFixed(2)} better on your material` : ""
  return `${learned}${better} — now generation ${version}.`
}

export function nextImprovementText(at: string, now: number): string {
  const time = new Date(at)
  if (Number.isNaN(time.getTime())) return "soon"
  const day = time.toDateString() === new Date(now).toDateString() ? "today" : "tonight"
  return `${day} at ${time.toLocaleTimeString(undefined, { hour: "numeric", minute: "2-digit" })}`
}
