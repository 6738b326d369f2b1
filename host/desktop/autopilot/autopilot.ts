import { rmSync } from "node:fs"
import { customAlphabet } from "nanoid"
import { messageOf } from "../../../common/failure.ts"
import { isRecord, type JsonRecord } from "../../../common/json.ts"
import type { HostResult } from "../../../common/records/account.ts"
import type { AddedTask, ArmedTask, AutopilotSnapshot, AutopilotTask } from "../../../common/records/autopilot.ts"
import { createRecordFolder } from "../../automation/recordFolder.ts"
import { createAgentPages } from "../../browser/agentPages.ts"
import { readJson, writeJson } from "../../files/jsonFile.ts"
import type { Host } from "../../host.ts"
import { approvalSheet } from "./approvalSheet.ts"
import { type ArmedTrigger, armTrigger, type TaskEvent } from "./armTriggers.ts"
import { createHistory } from "./history.ts"
import { createQuestions } from "./questions.ts"
import { runTask } from "./runTask.ts"
import { createTaskCalls } from "./taskCalls.ts"
import { readTaskModule, type TaskDeclaration } from "./taskModule.ts"

interface StoredTask {
  readonly id: string
  readonly source: string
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
  /** Files that it has written itself; they do not set it off again. */
  readonly written: Set<string>
}

interface WaitingRun {
  readonly id: string
  readonly event: TaskEvent
}

const newId = customAlphabet("0123456789abcdefghijklmnopqrstuvwxyz", 8)
const GONE = "That task no longer exists."

/**
 * Runs the small programs that the agent has written and the user has approved: on time, when a file arrives, or by hand.
 * One runs at a time, within what its approval says.
 */
export function createAutopilot(host: Host) {
  const folder = createRecordFolder<StoredTask>(
    () => host.dataFile("autopilot/tasks"),
    80,
    ({ source }) => typeof source === "string",
  )
  const stateFile = () => host.dataFile("autopilot/state.json")
  const storeFile = (id: string) => host.dataFile(`autopilot/store/${id}.json`)
  const history = createHistory(() => host.dataFile("autopilot/history.json"))
  const questions = createQuestions((question) => host.push("autopilot.onConfirm", question))
  const pages = createAgentPages(host.shell.hidden)
  const tasks = new Map<string, LiveTask>()
  const waiting: WaitingRun[] = []
  let running: { readonly id: string; readonly stop: AbortController } | null = null
  let paused = false

  function start(): void {
    paused = readJson<JsonRecord>(stateFile(), {}).paused === true
    for (const stored of folder.list()) {
      const read = readTaskModule(stored.source)
      if (read.ok) adopt(stored, read.task)
    }
    arm()
  }

  function adopt(stored: StoredTask, declared: TaskDeclaration): LiveTask {
    const task: LiveTask = { declared, stored, triggers: [], written: new Set() }
    tasks.set(stored.id, task)
    return task
  }

  function arm(): void {
    for (const [id, task] of tasks) {
      for (const trigger of task.triggers) trigger.stop()
      const isArmed = task.stored.approved && !paused
      task.triggers = isArmed
        ? task.declared.triggers.map((trigger) =>
            armTrigger(trigger, task.stored.lastRun?.at, (event) => queue(id, event)),
          )
        : []
    }
  }

  function store(task: LiveTask, fields: Partial<StoredTask>): void {
    task.stored = { ...task.stored, ...fields }
    folder.write(task.stored)
  }

  const tell = () => host.push("autopilot.onState", snapshot())

  function note(task: LiveTask, text: string): void {
    history.add(`${task.declared.name} ${text}`)
    tell()
  }

  // ---- runs ----

  function queue(id: string, event: TaskEvent): void {
    const task = tasks.get(id)
    if (!task || (typeof event.path === "string" && task.written.has(event.path))) return
    waiting.push({ id, event })
    tell()
    void work()
  }

  async function work(): Promise<void> {
    const next = running || paused ? undefined : waiting.shift()
    if (!next) return
    const stop = new AbortController()
    running = { id: next.id, stop }
    try {
      const task = tasks.get(next.id)
      if (task && hasRunsLeft(task)) await run(next.id, task, next.event, stop.signal)
    } catch (error) {
      history.add(`A run could not be kept: ${messageOf(error)}.`)
    }
    running = null
    tell()
    void work()
  }

  function hasRunsLeft(task: LiveTask): boolean {
    const count = runsToday(task)
    const { runsPerDay } = task.declared.budget
    if (count < runsPerDay) {
      store(task, { runs: { day: today(), count: count + 1 } })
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
      pages,
      trusted: stored.trusted,
      signal,
      store: storeOf(id),
      confirm: (question, detail) => questions.ask(id, { task: declared.name, question, ...(detail && { detail }) }),
      notify: (text) => host.push("autopilot.onNotify", { task: declared.name, text }),
      log: (text) => note(task, `says: ${text}`),
      onWrite: (path) => task.written.add(path),
    })
    let error: string | undefined
    try {
      await runTask(host.shell.hidden, {
        source: stored.source,
        event,
        minutes: declared.budget.minutesPerRun,
        call,
        isWaiting: () => questions.isOpen(id),
        signal,
      })
    } catch (failure) {
      error = messageOf(failure)
    }
    questions.drop(id)
    pages.close(`task:${id}`)
    // It may have been removed meanwhile.
    if (tasks.get(id) !== task) return
    store(task, { lastRun: { at: Date.now(), ok: error === undefined, ...(error !== undefined && { error }) } })
    note(task, error === undefined ? "finished." : `stopped: ${error}.`)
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

  function add(source: string): HostResult<AddedTask> | { readonly ok: false; readonly errors: readonly string[] } {
    const read = readTaskModule(String(source ?? ""))
    if (!read.ok) return read
    const stored = { id: `task_${newId()}`, source, approved: false, trusted: false, createdAt: Date.now() }
    adopt(folder.write(stored), read.task)
    tell()
    return { ok: true, id: stored.id, task: { name: read.task.name }, sheet: approvalSheet(read.task) }
  }

  function approve(id: string, options: unknown): HostResult<ArmedTask> {
    const task = tasks.get(id)
    if (!task) return { ok: false, error: GONE }
    store(task, { approved: true, trusted: isRecord(options) && options.trusted === true })
    arm()
    note(task, "was approved.")
    return { ok: true, status: { name: task.declared.name, triggers: task.triggers.map(({ state }) => state()) } }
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
    for (const trigger of task.triggers) trigger.stop()
    tasks.delete(id)
    if (running?.id === id) running.stop.abort()
    folder.remove(id)
    rmSync(storeFile(id), { force: true })
    if (task.stored.approved) history.add(`${task.declared.name} was removed.`)
    tell()
    return { ok: true }
  }

  function setPaused(on: boolean): HostResult {
    paused = on
    const isKept = writeJson(stateFile(), { paused })
    arm()
    history.add(on ? "Autopilot was paused." : "Autopilot goes on.")
    tell()
    void work()
    return isKept ? { ok: true } : { ok: false, error: "This could not be kept for the next start." }
  }

  function snapshot(): AutopilotSnapshot {
    return { ok: true, paused, tasks: [...tasks].map(described), recent: history.recent() }
  }

  function described([id, task]: readonly [string, LiveTask]): AutopilotTask {
    const { declared, stored, triggers } = task
    return {
      id,
      name: declared.name,
      approved: stored.approved,
      trusted: stored.trusted,
      running: running?.id === id,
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

  function stop(): void {
    for (const task of tasks.values()) for (const trigger of task.triggers) trigger.stop()
    running?.stop.abort()
    pages.closeAll()
  }

  return { start, stop, add, approve, runNow, remove, setPaused, snapshot, answer: questions.answer }
}

const today = () => new Date().toDateString()
const runsToday = ({ stored: { runs } }: LiveTask) => (runs?.day === today() ? runs.count : 0)
