import { rmSync } from "node:fs"
import { stat } from "node:fs/promises"
import { customAlphabet } from "nanoid"
import { messageOf } from "../../../common/failure.ts"
import { isRecord, type JsonRecord, listOf, recordOf, textOf } from "../../../common/json.ts"
import type { HostResult } from "../../../common/records/account.ts"
import type { AddedTask, ArmedTask, AutopilotSnapshot, AutopilotTask } from "../../../common/records/autopilot.ts"
import { nextFireAt } from "../../../common/schedule.ts"
import { inOneLine } from "../../../common/tools/visibleText.ts"
import { createRecordFolder } from "../../automation/recordFolder.ts"
import { createAgentPages } from "../../browser/agentPages.ts"
import { mustAnswer } from "../../files/answering.ts"
import { readJson, writeJson } from "../../files/jsonFile.ts"
import type { SharedHost } from "../../instances/sharedHost.ts"
import type { ScreenDriver } from "../screen/driver.ts"
import { approvalSheet } from "./approvalSheet.ts"
import { type ArmedTrigger, armTrigger, type TaskEvent } from "./armTriggers.ts"
import { type AuditRecord, createHistory } from "./history.ts"
import { createQuestions } from "./questions.ts"
import { runTask } from "./runTask.ts"
import { createTaskCalls } from "./taskCalls.ts"
import { readTaskModule, type TaskDeclaration } from "./taskModule.ts"
import { checkPlaces, placesOf } from "./taskPlaces.ts"
import type { Missed } from "./watchArrivals.ts"

interface StoredTask {
  readonly id: string
  readonly source: string
  /** Where the paths of its needs led when the user was asked. Tasks of older versions have none. */
  readonly places?: readonly string[]
  readonly approved: boolean
  readonly trusted: boolean
  readonly createdAt: number
  readonly lastRun?: AutopilotTask["lastRun"]
  /** How often it has run on one day. */
  readonly runs?: { readonly day: string; readonly count: number }
}

interface LiveTask {
  readonly declared: TaskDeclaration
  stored: StoredTask
  triggers: readonly ArmedTrigger[]
  /** For each trigger, what had come when it was last switched off. */
  missed: readonly (Missed | undefined)[]
  /** Files that it has written itself, and when they were last changed then; they do not set it off again. */
  readonly written: Map<string, number>
}

/** A run that has not begun. Those are kept over a restart. */
interface WaitingRun {
  readonly id: string
  readonly event: TaskEvent
}

interface CurrentRun {
  readonly event: TaskEvent
  readonly stop: AbortController
}

const newId = customAlphabet("0123456789abcdefghijklmnopqrstuvwxyz", 8)
const GONE = "That task no longer exists."
const KEEP_AFTER_MS = 250
const TELL_AFTER_MS = 50
/** So soon after midnight the files go on that a task could not work on the day before. */
const NEW_DAY_LOOK_MS = 60_000

/**
 * Runs the small programs that the agent has written and the user has approved: on time, when a file arrives, on a key or
 * by hand. One works at a time, within what its approval says; one that waits for the user lets the next go ahead.
 */
export function createAutopilot(host: SharedHost, screen: ScreenDriver) {
  const folder = createRecordFolder<StoredTask>(
    () => host.dataFile("autopilot/tasks"),
    80,
    ({ source }) => typeof source === "string",
  )
  const stateFile = () => host.dataFile("autopilot/state.json")
  const storeFile = (id: string) => host.dataFile(`autopilot/store/${id}.json`)
  const history = createHistory(() => host.dataFile("autopilot/history.json"))
  const questions = createQuestions((question) => host.push("autopilot.onConfirm", question))
  const pages = createAgentPages(host.shell.hidden, { separate: true })
  const tasks = new Map<string, LiveTask>()
  const waiting: WaitingRun[] = []
  const running = new Map<string, CurrentRun>()
  const works = new Set<Promise<void>>()
  let paused = false
  let pausedAt = Date.now()
  let hasStopped = false
  let keeping: NodeJS.Timeout | undefined
  let telling: NodeJS.Timeout | undefined
  let clock: NodeJS.Timeout | undefined

  function start(): () => Promise<void> {
    const state = readJson<JsonRecord>(stateFile(), {})
    paused = state.paused === true
    for (const stored of folder.readAll()) {
      const read = readTaskModule(stored.source)
      if (read.ok) {
        const task = adopt(stored, read.task)
        task.missed = listOf(recordOf(state.missed)[stored.id]).map(readMissed)
        arm(task)
      } else history.write({ kind: "task", text: `A saved task cannot be used: ${read.errors.join(" ")}` })
    }
    waiting.unshift(...listOf(state.waiting).flatMap(readWaiting))
    tell()
    goOn()
    clock = setInterval(goOn, NEW_DAY_LOOK_MS).unref()
    return stop
  }

  function readWaiting(run: unknown): readonly WaitingRun[] {
    const { id, event } = recordOf(run)
    return tasks.has(textOf(id))
      ? [{ id: textOf(id), event: { ...recordOf(event), kind: textOf(recordOf(event).kind) } }]
      : []
  }

  function keepState(): boolean {
    // What comes while Pelmora is closed sets nothing off.
    const unfinished = ({ names }: Missed): Missed => ({ names })
    const missed = [...tasks].map(([id, task]) => {
      const now = task.triggers.map((trigger) => trigger.missed && unfinished(trigger.missed()))
      return [id, (paused ? task.missed : now).map((one) => one ?? null)]
    })
    return writeJson(stateFile(), { paused, waiting, missed: Object.fromEntries(missed) })
  }

  /** Many files may arrive at once. */
  function keepSoon(): void {
    keeping ??= setTimeout(() => {
      keeping = undefined
      keepState()
    }, KEEP_AFTER_MS).unref()
  }

  function adopt(stored: StoredTask, declared: TaskDeclaration): LiveTask {
    const task: LiveTask = { declared, stored, triggers: [], missed: [], written: new Map() }
    tasks.set(stored.id, task)
    return task
  }

  function arm(task: LiveTask): void {
    if (task.triggers.length > 0) task.missed = task.triggers.map(({ missed }) => missed?.())
    for (const trigger of task.triggers) trigger.stop()
    task.triggers = []
    const { id, approved, lastRun, createdAt } = task.stored
    if (!approved || paused) return
    const fire = (event: TaskEvent, changedAt?: number) => queue(id, event, changedAt)
    const context = { lastRun: lastRun?.at ?? createdAt, fire, onChange: tell }
    task.triggers = task.declared.triggers.map((one, index) =>
      armTrigger(one, screen, { ...context, missed: task.missed[index] }),
    )
  }

  function store(task: LiveTask, fields: Partial<StoredTask>): void {
    task.stored = { ...task.stored, ...fields }
    folder.writeOne(task.stored)
  }

  /** Thousands of files may arrive at once. */
  function tell(): void {
    telling ??= setTimeout(() => {
      telling = undefined
      host.push("autopilot.onState", snapshot())
    }, TELL_AFTER_MS).unref()
  }

  function write(record: AuditRecord): void {
    history.write(record)
    tell()
  }

  function note(task: LiveTask, text: string): void {
    write({ kind: "task", task: task.stored.id, text: inOneLine(`${task.declared.name} ${text}`) })
  }

  // ---- runs ----

  function queue(id: string, event: TaskEvent, changedAt = Number.POSITIVE_INFINITY): void {
    const task = tasks.get(id)
    // What it has written itself does not set it off.
    if (!task || changedAt <= (task.written.get(textOf(event.path)) ?? -1)) return
    // The times that pass while a task waits for an answer are one run afterwards.
    if (event.kind === "schedule" && waiting.some((run) => run.id === id && run.event.kind === "schedule")) return
    waiting.push({ id, event })
    keepSoon()
    tell()
    goOn()
  }

  function goOn(): void {
    const work = workOnNext().finally(() => works.delete(work))
    works.add(work)
  }

  async function workOnNext(): Promise<void> {
    if (paused || hasStopped || [...running.keys()].some((id) => !questions.isOpen(id))) return
    const next = waiting.find((run) => !running.has(run.id) && !waitsForTomorrow(run))
    if (!next) return
    waiting.splice(waiting.indexOf(next), 1)
    keepSoon()
    const stop = new AbortController()
    running.set(next.id, { event: next.event, stop })
    try {
      const task = tasks.get(next.id)
      if (task?.stored.approved && (await isStillThere(task, next.event)) && hasRunsLeft(task))
        await run(next.id, task, next.event, stop.signal)
    } catch (error) {
      write({ kind: "task", task: next.id, text: `A run could not be kept: ${messageOf(error)}.` })
    }
    running.delete(next.id)
    tell()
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
      store(task, { runs: { day: today(), count: count + 1 } })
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
    store(task, { lastRun: { at: Date.now(), ok: error === undefined, ...(error !== undefined && { error }) } })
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

  // ---- what the page asks ----

  async function add(
    source: string,
  ): Promise<HostResult<AddedTask> | { readonly ok: false; readonly errors: readonly string[] }> {
    const read = await readNew(source)
    if (!read.ok) return read
    const { task, places } = read
    const stored = { id: `task_${newId()}`, source, places, approved: false, trusted: false, createdAt: Date.now() }
    adopt(folder.writeOne(stored), task)
    tell()
    return { ok: true, id: stored.id, task: { name: task.name }, sheet: await approvalSheet(task, places) }
  }

  /** What the user has approved was the code before. */
  async function update(id: string, source: string): ReturnType<typeof add> {
    const read = await readNew(source)
    const task = tasks.get(id)
    if (!task) return { ok: false, error: GONE }
    if (!read.ok) return read
    const stored = folder.writeOne({ ...task.stored, source, places: read.places, approved: false, trusted: false })
    disarm(task, "it was changed")
    note(adopt(stored, read.task), "was changed, and waits for a new approval.")
    return { ok: true, id, task: { name: read.task.name }, sheet: await approvalSheet(read.task, read.places) }
  }

  async function approve(id: string, options: unknown): Promise<HostResult<ArmedTask>> {
    const task = tasks.get(id)
    if (!task) return { ok: false, error: GONE }
    store(task, { approved: true, trusted: isRecord(options) && options.trusted === true })
    arm(task)
    note(task, "was approved.")
    await Promise.all(task.triggers.map(({ settled }) => settled))
    return { ok: true, status: { name: task.declared.name, triggers: task.triggers.map(({ state }) => state()) } }
  }

  function disarm({ triggers, stored }: LiveTask, reason: string): void {
    for (const trigger of triggers) trigger.stop()
    running.get(stored.id)?.stop.abort(reason)
    questions.drop(stored.id)
  }

  /** Ends what runs. A file comes only once, so its run begins anew as soon as that may be. */
  function interrupt(reason: string): void {
    const cutShort = [...running].filter(([, { event, stop }]) => event.kind === "file" && !stop.signal.aborted)
    waiting.unshift(...cutShort.map(([id, { event }]) => ({ id, event })))
    for (const [id, { stop }] of running) {
      stop.abort(reason)
      questions.drop(id)
    }
  }

  function runNow(id: string): HostResult {
    const task = tasks.get(id)
    if (!task) return { ok: false, error: GONE }
    if (!task.stored.approved) return { ok: false, error: "This task is not approved yet." }
    if (paused) return { ok: false, error: "Autopilot is paused." }
    queue(id, { kind: "manual" })
    return { ok: true }
  }

  function remove(id: string): HostResult {
    const task = tasks.get(id)
    if (!task) return { ok: false, error: GONE }
    disarm(task, "it was removed")
    tasks.delete(id)
    folder.remove(id)
    rmSync(storeFile(id), { force: true })
    if (task.stored.approved) note(task, "was removed.")
    else tell()
    return { ok: true }
  }

  /** Other times come again. */
  function hasMissedItsTime({ declared, stored }: LiveTask): boolean {
    const hasPassed = (schedule: JsonRecord) => {
      const at = schedule.repeat === "once" ? nextFireAt(schedule, pausedAt) : null
      return at !== null && at <= Date.now()
    }
    return stored.approved && declared.triggers.some((one) => one.kind === "schedule" && hasPassed(one.schedule))
  }

  function setPaused(on: boolean): HostResult {
    const missed = paused && !on ? [...tasks.values()].filter(hasMissedItsTime) : []
    if (on && !paused) pausedAt = Date.now()
    paused = on
    if (on) interrupt("Autopilot was paused")
    for (const task of tasks.values()) arm(task)
    const isKept = keepState()
    write({ kind: "autopilot", text: on ? "Autopilot was paused." : "Autopilot goes on." })
    for (const task of missed) note(task, "did not run: its time came during the pause.")
    goOn()
    return isKept ? { ok: true } : { ok: false, error: "This could not be kept for the next start." }
  }

  function snapshot(): AutopilotSnapshot {
    return { ok: true, paused, tasks: [...tasks].map(described), recent: history.recent(), questions: questions.list() }
  }

  function described([id, task]: readonly [string, LiveTask]): AutopilotTask {
    const { declared, stored, triggers } = task
    return {
      id,
      name: declared.name,
      approved: stored.approved,
      trusted: stored.trusted,
      running: running.has(id),
      queued: waiting.some((run) => run.id === id),
      runsToday: runsToday(task),
      triggers: triggers.length
        ? triggers.map(({ state }) => state())
        : declared.triggers.map(({ kind }) => ({ kind, status: "off", reason: paused ? "paused" : "not approved" })),
      needs: declared.needs,
      budget: declared.budget,
      ...(stored.lastRun && { lastRun: stored.lastRun }),
    }
  }

  /** Settles when the last run has been written down. */
  async function stop(): Promise<void> {
    hasStopped = true
    interrupt("Pelmora has quit")
    clearTimeout(keeping)
    clearTimeout(telling)
    clearInterval(clock)
    keepState()
    for (const task of tasks.values()) disarm(task, "Pelmora has quit")
    pages.destroyAllSessions()
    await Promise.all(works)
  }

  const source = (id: string) => tasks.get(id)?.stored.source ?? null
  const audit = { write, read: history.read }
  return {
    start,
    add,
    update,
    approve,
    runNow,
    remove,
    setPaused,
    snapshot,
    source,
    audit,
    answer: questions.answer,
  }
}

function readMissed(one: unknown): Missed | undefined {
  const { names, since } = recordOf(one)
  return one ? { names: listOf(names).map(textOf), ...(typeof since === "number" && { since }) } : undefined
}

async function readNew(source: unknown) {
  const read = readTaskModule(String(source ?? ""))
  if (!read.ok) return read
  try {
    return { ...read, places: await placesOf(read.task.needs) }
  } catch (error) {
    return { ok: false as const, errors: [messageOf(error)] }
  }
}

const changedAt = (path: string) =>
  stat(path).then(
    ({ ctimeMs }) => ctimeMs,
    () => 0,
  )

const today = () => new Date().toDateString()
const runsToday = ({ stored: { runs } }: LiveTask) => (runs?.day === today() ? runs.count : 0)
