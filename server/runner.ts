import { setTimeout as wait } from "node:timers/promises"
import { nextRunAt, nextRunByTheClock, timeZoneOf } from "../common/cloudRoutine.ts"
import { messageOf } from "../common/failure.ts"
import { textOf } from "../common/json.ts"
import type { CloudRunProgress } from "../common/records/automation.ts"
import { type Automation, automationById, automationsWhere, limitRefusal, spendCredits } from "./automations.ts"
import { CloudTools } from "./cloudTools.ts"
import { complete } from "./completion.ts"
import type { Database } from "./database.ts"
import { logDefect } from "./defects.ts"
import type { Models } from "./models.ts"
import type { Presence } from "./presence.ts"
import { afterStep, finished, mayGoOn, type Run, started, stepName, writtenBefore } from "./runRules.ts"
import { hasScheduledRun, queueRun, runById, runsWhere, type StoredRun, saveRun } from "./runs.ts"
import { runStep, StepEnded } from "./stepAgent.ts"

interface RunnerPlace {
  readonly db: Database
  readonly now: () => number
  readonly models: Models
  readonly presence: Presence
}

type StepOutcome = { readonly output: string } | { readonly error: Error }

const stopped = "The run was stopped."
const STORE_AGAIN_MS = 5_000
const DAY_MS = 24 * 60 * 60_000

/** Carries out the runs of automations: one at a time for each of them, step after step, from where they stand. */
export class Runner {
  readonly #place: RunnerPlace
  readonly #working = new Map<string, Promise<void>>()
  /** Null while it rests. */
  #shift: AbortController | null = null

  constructor(place: RunnerPlace) {
    this.#place = place
  }

  begin(): void {
    this.#shift ??= new AbortController()
  }

  /** Breaks off the steps that are under way. They start anew when it begins again. */
  async rest(): Promise<void> {
    this.#shift?.abort()
    this.#shift = null
    await Promise.all(this.#working.values())
  }

  /** Looks for what is due and what can go on. Called by the clock, and after every change once it is stored. */
  wake(): void {
    setImmediate(() => {
      try {
        if (!this.#shift) return
        this.#startDue()
        this.#advance(this.#shift.signal)
      } catch (error) {
        // The clock wakes it again.
        logDefect("The start of a run", error)
      }
    })
  }

  /** Whether a step of the run is under way. */
  isAtWork(run: string): boolean {
    return this.#working.has(run)
  }

  /**
   * Starts what is due, once the run that the schedule started before is over: it may take long, or wait for the user all
   * night. What was missed meanwhile, or while nothing ran, is made up by one run.
   */
  #startDue(): void {
    const { db } = this.#place
    const now = this.#place.now()
    db.transaction(() => {
      for (const automation of automationsWhere(db, "enabled and next_run_at is not null")) {
        const next_run_at = nextRunByTheClock(automation.fields, automation.next_run_at!, now)
        if (next_run_at <= now) {
          if (!hasScheduledRun(db, automation.id)) this.#start(automation, now)
        } else if (next_run_at !== automation.next_run_at) {
          db.update("automations", automation.id, { next_run_at })
        }
      }
    })
  }

  #start(automation: Automation, now: number): void {
    const { db } = this.#place
    queueRun(db, automation, { trigger_reason: "schedule", iteration: 1, input: "", isScheduled: true }, now)
    if (automation.fields.schedule_type === "once") {
      // Nobody has paused it, so a loop that begins with this run goes on.
      db.update("automations", automation.id, { enabled: 0, next_run_at: null, updated_at: now })
    } else {
      const next_run_at = nextRunAt(automation.fields, true, now, automation.next_run_at ?? undefined)
      db.update("automations", automation.id, { next_run_at })
    }
  }

  #advance(signal: AbortSignal): void {
    const { db } = this.#place
    const running = runsWhere(db, "status = 'running'")
    const busy = new Set(running.map((run) => run.automation))
    for (const run of runsWhere(db, "status = 'queued'").reverse()) {
      if (busy.has(run.automation)) continue
      busy.add(run.automation)
      const next = { ...run, ...started(run, this.#at()) }
      saveRun(db, next)
      running.push(next)
    }
    for (const { progress } of running) {
      if (this.#working.has(progress.id) || !mayGoOn(progress)) continue
      const work = this.#work(progress.id, signal).then(
        () => {
          this.#working.delete(progress.id)
          this.wake()
        },
        // It stays as it is until the next start: trying again at once could go on for ever.
        (error) => logDefect("A run", error),
      )
      this.#working.set(progress.id, work)
    }
  }

  async #work(id: string, signal: AbortSignal): Promise<void> {
    const { db } = this.#place
    while (!signal.aborted) {
      const run = runById(db, id)
      if (!run || !mayGoOn(run.progress)) return
      if (run.progress.control === "stop") {
        const canceled = finished(run.progress, "canceled", this.#at())
        return this.#untilStored(() => saveRun(db, { ...run, progress: canceled }), signal)
      }
      const outcome = await this.#runStep(run, signal).then(
        (output) => ({ output }),
        (error: Error) => ({ error }),
      )
      if (signal.aborted) return
      const next = await this.#untilStored(() => this.#endStep(run, outcome), signal)
      if (next?.progress.status === "succeeded") await this.#repeat(next, signal)
    }
  }

  /** Answers the run after the step; null when it had ended before. */
  #endStep(before: StoredRun, outcome: StepOutcome): StoredRun | null {
    const { db } = this.#place
    const run = runById(db, before.progress.id)
    if (run?.progress.status !== "running") return null
    let next: Run
    if ("error" in outcome) {
      const status = outcome.error instanceof StepEnded ? "canceled" : "failed"
      next = { ...run, progress: finished(run.progress, status, this.#at(), outcome.error.message) }
    } else {
      const { progress, state } = afterStep(run, outcome.output, this.#at())
      next = { progress, state: { ...state, notes: state.notes.slice(before.state.notes.length) } }
    }
    saveRun(db, next)
    return { ...run, ...next }
  }

  /** The disk may be full for a while, and what a step has given is paid. Undefined: there is a rest before. */
  async #untilStored<Result>(store: () => Result, signal: AbortSignal): Promise<Result | undefined> {
    for (let isFirst = true; !signal.aborted; isFirst = false) {
      try {
        return store()
      } catch (error) {
        if (isFirst) logDefect("The storing of a run", error)
        await wait(STORE_AGAIN_MS, undefined, { signal }).catch(() => {})
      }
    }
    return undefined
  }

  async #runStep(run: StoredRun, signal: AbortSignal): Promise<string> {
    const { db, models, now, presence } = this.#place
    const { id } = run.progress
    const step = run.state.steps[run.progress.step_index]!
    const isRunning = () => runById(db, id)?.progress.status === "running"
    const automation = automationById(db, run.automation)!
    const account = { id: automation.account }
    const place = {
      db,
      account,
      services: { presence },
      // Every computer of the account learns what a run wrote.
      session: "automation",
      get now() {
        return now()
      },
    }
    // What kept it waiting when the program was ended is over.
    this.#noteDelay(run, null)
    return runStep(step, run.state, {
      models,
      tools: new CloudTools(place, step.docPermissions),
      now: new Date(now()),
      timeZone: timeZoneOf(automation.fields),
      writtenBefore: writtenBefore(run),
      signal,
      refusal: () => (isRunning() ? limitRefusal(db, run.automation) : stopped),
      delayed: (reason, isAway) => this.#noteDelay(run, reason, isAway),
      waitsUntil: this.#waitsUntil(run),
      progress: (segments, credits, toolCalls) => {
        const told = [...run.progress.segments, ...segments.map((segment) => ({ ...segment, step: stepName(run) }))]
        this.#count(run, credits, ({ tool_calls }) => ({
          tool_calls: tool_calls + toolCalls,
          segments: told,
          progress_at: this.#at(),
        }))
        if (!isRunning()) throw new StepEnded(stopped)
      },
    })
  }

  /** Paid is paid, whatever has become of the run. Null: nobody knows how much. */
  #count(
    { automation, progress: { id } }: StoredRun,
    credits: number | null,
    more: (progress: CloudRunProgress) => Partial<CloudRunProgress> = () => ({}),
  ): void {
    const { db, now } = this.#place
    db.transaction(() => {
      if (credits) spendCredits(db, automation, credits, now())
      const stored = runById(db, id)
      if (!stored) return
      const { progress } = stored
      const counted = {
        credits_charged: progress.credits_charged + (credits ?? 0),
        ...(credits === null && { is_cost_unknown: true as const }),
      }
      saveRun(db, { ...stored, progress: { ...progress, ...counted, ...more(progress) } })
    })
  }

  /** A scheduled run waits for its model provider until its next time, or for a day. Beside others somebody sits. */
  #waitsUntil({ automation, state }: StoredRun): number {
    if (!state.isScheduled) return 0
    const untilNextMs = (automationById(this.#place.db, automation)?.next_run_at ?? 0) - this.#place.now()
    return Date.now() + (untilNextMs > 0 ? Math.min(untilNextMs, DAY_MS) : DAY_MS)
  }

  /**
   * Keeps why the run gets no answer from its model. Nobody who has stopped a run wants to wait for one, or for a
   * provider that is away once the automation has been switched off.
   */
  #noteDelay({ progress: { id } }: StoredRun, reason: string | null, isAway = false): void {
    const { db } = this.#place
    const run = runById(db, id)
    if (run?.progress.status !== "running") {
      if (reason) throw new StepEnded(stopped)
      return
    }
    const { progress } = run
    if (reason && (progress.control === "stop" || (isAway && this.#isSwitchedOff(run)))) {
      saveRun(db, { ...run, progress: finished(progress, "canceled", this.#at()) })
      throw new StepEnded(stopped)
    }
    if ((progress.delay ?? null) === reason) return
    saveRun(db, { ...run, progress: { ...progress, delay: reason ?? undefined } })
  }

  /** Since the run was made. A one-off is off by itself. */
  #isSwitchedOff({ automation, progress }: StoredRun): boolean {
    const { enabled, paused_at } = automationById(this.#place.db, automation)!
    return !enabled && paused_at >= Date.parse(progress.created_at)
  }

  /** A looping automation works on with its own result, until a rule says stop. */
  async #repeat(run: StoredRun, signal: AbortSignal): Promise<void> {
    const { automation: id, progress, state } = run
    const { db, now } = this.#place
    const automation = automationById(db, id)
    if (!automation?.fields.loop_enabled || progress.iteration >= Number(automation.fields.loop_max_iterations)) return
    let problem: string | null = null
    try {
      if (!limitRefusal(db, id) && (await this.#isDone(automation, run, signal))) return
    } catch (error) {
      // After a break the next round is judged instead.
      if (!signal.aborted) problem = `The loop has ended: no model could tell whether to go on. ${messageOf(error)}`
    }
    const current = automationById(db, id)
    if (!current) return
    // A round beyond the limit is queued too: it ends at once, and the list of runs says why the loop is over.
    if (current.paused_at >= Date.parse(progress.created_at) && !limitRefusal(db, id)) return
    const { previous: input, isScheduled } = state
    const start = { trigger_reason: "loop", iteration: progress.iteration + 1, input, isScheduled } as const
    const next = queueRun(db, current, start, now())
    // Going on would cost money. Like the limit, it says so in the list of runs.
    if (problem) saveRun(db, { ...runById(db, next.id)!, progress: finished(next, "failed", this.#at(), problem) })
  }

  async #isDone({ id, fields, paused_at }: Automation, run: StoredRun, signal: AbortSignal): Promise<boolean> {
    const rules = [
      fields.loop_goal && `Goal: ${textOf(fields.loop_goal)}`,
      fields.loop_stop_condition && `Stop condition: ${textOf(fields.loop_stop_condition)}`,
    ].filter(Boolean)
    if (rules.length === 0) return false
    const question = `${rules.join("\n")}\n\nResult of the last round:\n${run.state.previous}\n\nIs the goal reached, or does the stop condition hold? Answer yes or no.`
    const body = { model: fields.model, messages: [{ role: "user" as const, content: question }] }
    const { text } = await complete(this.#place.models, body, signal, {
      spend: (credits) => this.#count(run, credits),
      waits: (reason) => {
        const isOff = automationById(this.#place.db, id)?.paused_at !== paused_at
        if (reason && isOff) throw new StepEnded(stopped)
      },
      waitsUntil: this.#waitsUntil(run),
    })
    return /^\W*yes\b/i.test(text)
  }

  #at = (): string => new Date(this.#place.now()).toISOString()
}
