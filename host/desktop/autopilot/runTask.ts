import { messageOf } from "../../../common/failure.ts"
import { listOf, recordOf, textOf } from "../../../common/json.ts"
import type { HiddenPages } from "../../shell/shell.ts"
import type { TaskEvent } from "./armTriggers.ts"
import type { TaskMessage } from "./page/messages.ts"
import taskPage from "./page/taskPage.ts?script"
import { taskFunction } from "./taskModule.ts"

export interface TaskRun {
  readonly source: string
  readonly event: TaskEvent
  readonly minutes: number
  /** Carries out one member of `ctx`. A throw reaches the task as its error. */
  readonly call: (member: string, args: readonly unknown[]) => Promise<unknown>
  /** Whether the task waits for the user, which takes as long as it takes. */
  readonly isWaiting: () => boolean
  readonly signal: AbortSignal
}

const WATCH_MS = 500

/** Runs a task in a page that reaches nothing, to its end. Fails with the task's own error, or when its time is over. */
export async function runTask(hidden: HiddenPages, run: TaskRun): Promise<void> {
  const page = await hidden.open({ kind: "document", width: 640, height: 480 })
  let stopped = ""
  let leftMs = run.minutes * 60_000
  const stop = (reason: string) => {
    stopped ||= reason
    void page.destroy()
  }
  const end = () => stop("it was stopped")
  run.signal.addEventListener("abort", end)
  if (run.signal.aborted) end()
  const watch = setInterval(() => {
    if (!run.isWaiting()) leftMs -= WATCH_MS
    if (leftMs <= 0) stop(`it took longer than ${run.minutes} minutes`)
  }, WATCH_MS).unref()
  try {
    await page.evaluate(taskPage)
    await page.evaluate(`void pmrTask.start(${taskFunction(run.source)}, ${JSON.stringify(run.event)})`)
    for (;;) {
      const message = readMessage(await page.evaluate("pmrTask.next()"))
      if (message.kind === "call") void answer(message)
      else if (message.error === undefined) return
      else throw new Error(message.error)
    }
  } catch (error) {
    throw stopped ? new Error(stopped) : error
  } finally {
    clearInterval(watch)
    run.signal.removeEventListener("abort", end)
    await page.destroy()
  }

  async function answer({ id, member, args }: Extract<TaskMessage, { kind: "call" }>): Promise<void> {
    const [ok, value] = await run.call(member, args).then(
      (result) => [true, result ?? null],
      (error) => [false, messageOf(error)],
    )
    // The task may have ended without waiting for it.
    await page.evaluate(`pmrTask.answer(${id}, ${ok}, ${JSON.stringify(value)})`).catch(() => {})
  }
}

/** The task shares its page with the program that speaks for it, so nothing of what comes is certain. */
function readMessage(value: unknown): TaskMessage {
  const { kind, id, member, args, error } = recordOf(value)
  if (kind === "end") return { kind, ...(error !== undefined && { error: String(error) }) }
  if (kind !== "call" || typeof id !== "number") throw new Error("the task has broken off the way to its tools")
  return { kind, id, member: textOf(member), args: listOf(args) }
}
