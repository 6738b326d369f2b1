import { parentPort, Worker } from "node:worker_threads"
import { messageOf } from "../common/failure.ts"
import { refuseStopped, stoppedBefore } from "./files/stopped.ts"

/** What a worker's file offers: functions whose arguments and answers can be copied between threads. */
export type WorkerTasks = Readonly<Record<string, (...args: never[]) => unknown>>

export interface CallLimit {
  readonly timeoutMs: number
  /** What the caller is told when the time is over. */
  readonly message: string
  /** Ends the call, with the thread when it is at it already. */
  readonly stop?: AbortSignal | undefined
}

interface PendingCall {
  readonly task: string
  readonly args: readonly unknown[]
  readonly limit: CallLimit | undefined
  resolve(answer: unknown): void
  reject(error: Error): void
}

type Reply = { readonly answer: unknown } | { readonly failure: string }

const IDLE_MS = 30_000
/** A thread only works out what its caller writes. */
const NOTHING_YET = "anything"

/** Also those that were told to end and have not done so yet. */
const running = new Set<Worker>()

/** Settles when they have ended. One that reads from a drive that does not answer never does. */
export const endAllThreads = async (): Promise<void> =>
  void (await Promise.all([...running].map((worker) => worker.terminate())))

interface ThreadOptions {
  /** It stays when it has nothing to do, because it holds what took time to load. */
  readonly stays?: boolean
}

/**
 * A thread for work that would hold up the host. It starts with the first call, does one call after the other, and ends
 * when it had nothing to do for a while. A call that takes too long ends with its thread; the next one gets a new one.
 */
export class WorkerThread<Tasks extends WorkerTasks> {
  readonly #file: URL
  readonly #stays: boolean
  readonly #waiting: PendingCall[] = []
  #current: PendingCall | undefined
  #worker: Worker | undefined
  #timer: NodeJS.Timeout | undefined

  constructor(file: URL, { stays = false }: ThreadOptions = {}) {
    this.#file = file
    this.#stays = stays
  }

  call<Name extends keyof Tasks & string>(
    task: Name,
    args: Parameters<Tasks[Name]>,
    limit?: CallLimit,
  ): Promise<Awaited<ReturnType<Tasks[Name]>>> {
    return new Promise((resolve, reject) => {
      refuseStopped(limit?.stop, NOTHING_YET)
      // The worker's own file gives the types, so its answer is what the task answers.
      const settle = resolve as (answer: unknown) => void
      const call = { task, args, limit, resolve: settle, reject }
      limit?.stop?.addEventListener("abort", () => this.#stop(call))
      this.#waiting.push(call)
      this.#next()
    })
  }

  /** Ends the thread and fails the call that it is at. */
  end(reason = "The work was stopped."): void {
    const worker = this.#worker
    this.#worker = undefined
    void worker?.terminate()
    this.#settle((call) => call.reject(new Error(reason)))
  }

  /** Does nothing for one that has its answer. */
  #stop(call: PendingCall): void {
    const reason = stoppedBefore(NOTHING_YET)
    const place = this.#waiting.indexOf(call)
    if (call === this.#current) this.end(reason)
    else if (place >= 0) this.#waiting.splice(place, 1)[0]?.reject(new Error(reason))
  }

  #next(): void {
    if (this.#current) return
    clearTimeout(this.#timer)
    this.#current = this.#waiting.shift()
    if (!this.#current) {
      this.#worker?.unref()
      if (!this.#stays) this.#timer = setTimeout(() => this.end(), IDLE_MS).unref()
      return
    }
    const { task, args, limit } = this.#current
    this.#worker ??= this.#start()
    this.#worker.ref()
    if (limit) this.#timer = setTimeout(() => this.end(limit.message), limit.timeoutMs)
    this.#worker.postMessage({ task, args })
  }

  #start(): Worker {
    const worker = new Worker(this.#file)
    running.add(worker)
    const fail = (error: Error) => {
      if (this.#worker !== worker) return
      this.#worker = undefined
      const isTooMuch = (error as NodeJS.ErrnoException).code === "ERR_WORKER_OUT_OF_MEMORY"
      const reason = isTooMuch ? new Error("It needs more memory than there is.") : error
      this.#settle((call) => call.reject(reason))
    }
    worker.on("message", (reply: Reply) => {
      if (this.#worker !== worker) return
      this.#settle((call) => ("failure" in reply ? call.reject(new Error(reply.failure)) : call.resolve(reply.answer)))
    })
    worker.on("error", fail)
    worker.on("exit", () => {
      running.delete(worker)
      fail(new Error("The work ended unexpectedly."))
    })
    return worker
  }

  #settle(tell: (call: PendingCall) => void): void {
    clearTimeout(this.#timer)
    const call = this.#current
    this.#current = undefined
    if (call) tell(call)
    if (call || this.#waiting.length > 0) this.#next()
  }
}

/** Called once by a worker's file. */
export function answerCalls(tasks: WorkerTasks): void {
  parentPort?.on("message", async ({ task, args }: { task: string; args: never[] }) => {
    try {
      parentPort?.postMessage({ answer: await tasks[task]?.(...args) } satisfies Reply)
    } catch (error) {
      parentPort?.postMessage({ failure: messageOf(error) } satisfies Reply)
    }
  })
}
