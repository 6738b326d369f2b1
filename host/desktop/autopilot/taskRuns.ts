import { stat } from "node:fs/promises"
import { messageOf } from "../../../common/failure.ts"
import { recordOf, textOf } from "../../../common/json.ts"
import { inOneLine } from "../../../common/tools/visibleText.ts"
import { createAgentPages } from "../../browser/agentPages.ts"
import { mustAnswer } from "../../files/answering.ts"
import { readJson, writeJson } from "../../files/jsonFile.ts"
import type { SharedHost } from "../../instances/sharedHost.ts"
import type { TaskEvent } from "./armTriggers.ts"
import type { createQuestions } from "./questions.ts"
import { runTask } from "./runTask.ts"
import type { LiveTask, StoredTasks } from "./storedTasks.ts"
import { createTaskCalls } from "./taskCalls.ts"
import { checkPlaces } from "./taskPlaces.ts"

/** A run that has not begun. Those are kept over a restart. */
interface WaitingRun {
  readonly id: string
  readonly event: TaskEvent
}

interface CurrentRun {
  readonly event: TaskEvent
  readonly stop: AbortController
}

interface RunPlace {
  readonly tasks: StoredTasks
  readonly questions: ReturnType<typeof createQuestions>
  readonly storeFile: (id: string) => string
  readonly isPaused: () => boolean
  /** Something has come to wait or has begun. */
  readonly onQueue: () => void
  readonly onChange: () => void
  /** Tells the user what the task has done. */
  readonly note: (task: LiveTask, text: string) => void
  readonly fail: (id: string, text: string) => void
}

/** So soon after midnight the files go on that a task could not work on the day before. */
const NEW_DAY_LOOK_MS = 60_000

/** The runs of tasks, one after the other. One that waits for the user lets the next go ahead. */
export function createTaskRuns(host: SharedHost, place: RunPlace) {
  const { tasks, questions, storeFile, isPaused, onQueue, onChange, note, fail } = place
  const pages = createAgentPages(host.shell.hidden, { separate: true })
  const waiting: WaitingRun[] = []
  const running = new Map<string, CurrentRun>()
  const works = new Set<Promise<void>>()
  let hasStopped = false
  let clock: NodeJS.Timeout | undefined

  function readWaiting(run: unknown): readonly WaitingRun[] {
    const { id, event } = recordOf(run)
    return tasks.get(textOf(id))
      ? [{ id: textOf(id), event: { ...recordOf(event), kind: textOf(recordOf(event).kind) } }]
      : []
  }

  function queue(id: string, event: TaskEvent, changedAt = Number.POSITIVE_INFINITY): void {
    const task = tasks.get(id)
    // What it has written itself does not set it off.
    if (!task || changedAt <= (task.written.get(textOf(event.path)) ?? -1)) return
    // The times that pass while a task waits for an answer are one run afterwards.
    if (event.kind === "schedule" && waiting.some((run) => run.id === id && run.event.kind === "schedule")) return
    waiting.push({ id, event })
    onQueue()
    onChange()
    goOn()
  }

  function goOn(): void {
    const work = workOnNext().finally(() => works.delete(work))
    works.add(work)
  }

  async function workOnNext(): Promise<void> {
    if (isPaused() || hasStopped || [...running.keys()].some((id) => !questions.isOpen(id))) return
    const next = waiting.find((run) => !running.has(run.id) && !waitsForTomorrow(run))
    if (!next) return
    waiting.splice(waiting.indexOf(next), 1)
    onQueue()
    const stop = new AbortController()
    running.set(next.id, { event: next.event, stop })
    try {
      const task = tasks.get(next.id)
      if (task?.stored.approved && (await isStillThere(task, next.event)) && hasRunsLeft(task))
        await run(next.id, task, next.event, stop.signal)
    } catch (error) {
      fail(next.id, `A run could not be kept: ${messageOf(error)}.`)
    }
    running.delete(next.id)
    onChange()
    goOn()
  }

  async function ask(task: LiveTask, question: string, detail?: string): Promise<boolean> {
    const answer = questions.ask(task.stored.id, {
      task: task.declared.name,
      question: inOneLine(question),
      ...(detail && { detail }),
    })
    note(task, `asked: ${question}`)
    goOn()
    const isYes = await answer
    if (isYes !== null) note(task, `was told ${isYes ? "yes" : "no"}.`)
    return isYes === true
  }

  async function isStillThere(task: LiveTask, { kind, path, name }: TaskEvent): Promise<boolean> {
    if (kind !== "file") return true
    const problem = await mustAnswer(textOf(path))
      .then(() => stat(textOf(path)))
      .then(
        () => "",
        (error) => (error.code ? `${name} is no longer there.` : messageOf(error)),
      )
    if (problem) note(task, `did not run: ${problem}`)
    return !problem
  }

  /** A file comes only once. */
  function waitsForTomorrow({ id, event }: WaitingRun): boolean {
    const task = tasks.get(id)
    return event.kind === "file" && task !== undefined && runsToday(task) >= task.declared.budget.runsPerDay
  }

  function hasRunsLeft(task: LiveTask): boolean {
    const count = runsToday(task)
    const { runsPerDay } = task.declared.budget
    if (count < runsPerDay) {
      tasks.store(task, { runs: { day: today(), count: count + 1 } })
      if (count + 1 === runsPerDay && task.declared.triggers.some(({ kind }) => kind === "file")) {
        note(task, `has begun the last of its ${runsPerDay} runs for today. Files that are left wait for tomorrow.`)
      }
      return true
    }
    note(task, `did not run: its ${runsPerDay} runs for today are used up.`)
    return false
  }

  async function run(id: string, task: LiveTask, event: TaskEvent, signal: AbortSignal): Promise<void> {
    note(task, `started${event.kind === "file" ? ` with ${event.name}` : ""}.`)
    const { declared, stored } = task
    const call = createTaskCalls({
      id,
      task: declared,
      places: stored.places ?? [],
      pages,
      trusted: stored.trusted,
      signal,
      store: storeOf(id),
      confirm: (question, detail) => ask(task, question, detail),
      notify(text) {
        host.push("autopilot.onNotify", { task: declared.name, text })
        note(task, `told you: ${text}`)
      },
      log: (text) => note(task, `says: ${text}`),
      async onWrite(path, done, change) {
        task.written.set(path, Number.POSITIVE_INFINITY)
        await change().finally(async () => task.written.set(path, await changedAt(path)))
        note(task, done)
      },
    })
    let error: string | undefined
    try {
      await checkPlaces(declared.needs, stored.places)
      await runTask(host.shell.hidden, {
        source: stored.source,
        event,
        minutes: declared.budget.minutesPerRun,
        call,
        isWaiting: () => questions.isOpen(id),
        signal,
      })
    } catch (failure) {
      error = signal.aborted ? String(signal.reason) : messageOf(failure)
    }
    questions.drop(id)
    pages.close(`task:${id}`)
    // It may have been removed meanwhile.
    if (tasks.get(id) !== task) return
    tasks.store(task, { lastRun: { at: Date.now(), ok: error === undefined, ...(error !== undefined && { error }) } })
    note(task, error === undefined ? "finished." : `stopped: ${error.replace(/\.$/, "")}.`)
  }

  function storeOf(id: string) {
    const read = () => readJson<Record<string, unknown>>(storeFile(id), {})
    return {
      get: (key: string) => (Object.hasOwn(read(), key) ? read()[key] : undefined),
      set(key: string, value: unknown) {
        if (!writeJson(storeFile(id), { ...read(), [key]: value })) throw new Error("It could not be kept.")
      },
    }
  }

  function abort(id: string, reason: string): void {
    running.get(id)?.stop.abort(reason)
    questions.drop(id)
  }

  /** Ends what runs. A file comes only once, so its run begins anew as soon as that may be. */
  function interrupt(reason: string): void {
    const cutShort = [...running].filter(([, { event, stop }]) => event.kind === "file" && !stop.signal.aborted)
    waiting.unshift(...cutShort.map(([id, { event }]) => ({ id, event })))
    for (const id of running.keys()) abort(id, reason)
  }

  return {
    queue,
    goOn,
    /** Ends the run of one task, which does not begin anew. */
    abort,
    interrupt,
    isRunning: (id: string) => running.has(id),
    isWaiting: (id: string) => waiting.some((run) => run.id === id),
    /** To be kept over a restart. */
    waiting: (): readonly WaitingRun[] => waiting,
    /** `kept`: what waited when the application was last closed. */
    start(kept: readonly unknown[]): void {
      waiting.unshift(...kept.flatMap(readWaiting))
      goOn()
      clock = setInterval(goOn, NEW_DAY_LOOK_MS).unref()
    },
    /** No other run begins. */
    stop(): void {
      hasStopped = true
      clearInterval(clock)
    },
    /** Settles when the last run has been written down. */
    async end(): Promise<void> {
      pages.destroyAllSessions()
      await Promise.all(works)
    },
  }
}

const changedAt = (path: string) =>
  stat(path).then(
    ({ ctimeMs }) => ctimeMs,
    () => 0,
  )

const today = () => new Date().toDateString()
export const runsToday = ({ stored: { runs } }: LiveTask): number => (runs?.day === today() ? runs.count : 0)
