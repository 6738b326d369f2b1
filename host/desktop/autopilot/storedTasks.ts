import { listOf, recordOf, textOf } from "../../../common/json.ts"
import type { AutopilotTask } from "../../../common/records/autopilot.ts"
import { createRecordFolder } from "../../automation/recordFolder.ts"
import type { SharedHost } from "../../instances/sharedHost.ts"
import type { ScreenDriver } from "../screen/driver.ts"
import { type ArmedTrigger, armTrigger, type TaskEvent } from "./armTriggers.ts"
import { readTaskModule, type TaskDeclaration } from "./taskModule.ts"
import type { Missed } from "./watchArrivals.ts"

export interface StoredTask {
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

export interface LiveTask {
  readonly declared: TaskDeclaration
  stored: StoredTask
  triggers: readonly ArmedTrigger[]
  /** For each trigger, what had come when it was last switched off. */
  missed: readonly (Missed | undefined)[]
  /** Files that it has written itself, and when they were last changed then; they do not set it off again. */
  readonly written: Map<string, number>
}

interface TaskHooks {
  /** Something has set the task off. `changedAt`: when its file was last changed. */
  readonly fire: (id: string, event: TaskEvent, changedAt?: number) => void
  readonly onChange: () => void
  readonly isPaused: () => boolean
}

export type StoredTasks = ReturnType<typeof createStoredTasks>

/** The tasks with their files, and what sets them off. */
export function createStoredTasks(host: SharedHost, screen: ScreenDriver, { fire, onChange, isPaused }: TaskHooks) {
  const folder = createRecordFolder<StoredTask>(
    () => host.dataFile("autopilot/tasks"),
    80,
    ({ source }) => typeof source === "string",
  )
  const live = new Map<string, LiveTask>()

  function adopt(stored: StoredTask, declared: TaskDeclaration): LiveTask {
    const task: LiveTask = { declared, stored, triggers: [], missed: [], written: new Map() }
    live.set(stored.id, task)
    return task
  }

  function arm(task: LiveTask): void {
    if (task.triggers.length > 0) task.missed = task.triggers.map(({ missed }) => missed?.())
    for (const trigger of task.triggers) trigger.stop()
    task.triggers = []
    const { id, approved, lastRun, createdAt } = task.stored
    if (!approved || isPaused()) return
    const context = {
      lastRun: lastRun?.at ?? createdAt,
      fire: (event: TaskEvent, changedAt?: number) => fire(id, event, changedAt),
      onChange,
    }
    task.triggers = task.declared.triggers.map((one, index) =>
      armTrigger(one, screen, { ...context, missed: task.missed[index] }),
    )
  }

  return {
    get: (id: string): LiveTask | undefined => live.get(id),
    all: (): readonly LiveTask[] => [...live.values()],
    arm,
    /** Arms what is stored. Answers why some of it cannot be used. */
    load(missedByTask: unknown): readonly string[] {
      return folder.readAll().flatMap((stored) => {
        const read = readTaskModule(stored.source)
        if (!read.ok) return read.errors.join(" ")
        const task = adopt(stored, read.task)
        task.missed = listOf(recordOf(missedByTask)[stored.id]).map(readMissed)
        arm(task)
        return []
      })
    },
    /** Stores a task that is new, or whose code is. */
    put: (stored: StoredTask, declared: TaskDeclaration): LiveTask => adopt(folder.writeOne(stored), declared),
    store(task: LiveTask, fields: Partial<StoredTask>): void {
      task.stored = { ...task.stored, ...fields }
      folder.writeOne(task.stored)
    },
    remove(id: string): void {
      live.delete(id)
      folder.remove(id)
    },
    /** What came while the triggers were off, by task, to be kept over a restart. */
    missed(): Readonly<Record<string, readonly (Missed | null)[]>> {
      // What comes while Pelmora is closed sets nothing off.
      const unfinished = ({ names }: Missed): Missed => ({ names })
      const missed = [...live].map(([id, task]) => {
        const now = task.triggers.map((trigger) => trigger.missed && unfinished(trigger.missed()))
        return [id, (isPaused() ? task.missed : now).map((one) => one ?? null)]
      })
      return Object.fromEntries(missed)
    },
  }
}

function readMissed(one: unknown): Missed | undefined {
  const { names, since } = recordOf(one)
  return one ? { names: listOf(names).map(textOf), ...(typeof since === "number" && { since }) } : undefined
}
