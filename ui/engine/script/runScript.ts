import { SCRIPT_LIMITS, STOPPED_BY_USER, timeIsOver } from "./budget.ts"
import type { ScriptHost } from "./runToolScript.ts"
import { formatScriptResult } from "./scriptResult.ts"
import type { FromScriptWorker, ToScriptWorker } from "./scriptWorker.ts"

interface ScriptOutcome {
  readonly ok: boolean
  /** What the model reads. */
  readonly text: string
}

const WATCH_MS = 250
/** Time for a script to end by itself, with what it has logged. */
const PATIENCE_MS = 2000

/**
 * Runs a tool script in a thread of its own. The sandbox already keeps it away from the page; here a search pattern that
 * never ends, which no limit of the sandbox can interrupt, does not freeze the page either, and is ended from outside.
 */
export async function runScript(code: string, host: ScriptHost): Promise<ScriptOutcome> {
  const started = Date.now()
  const worker = new Worker(new URL("./scriptWorker.ts", import.meta.url), { type: "module" })
  const say = (message: ToScriptWorker) => worker.postMessage(message)
  let calls = 0
  let openCalls = 0
  let answeredAt = started
  let stoppedAt: number | undefined
  let watch: ReturnType<typeof setInterval> | undefined

  /** The worker cannot ask, so it is told before anything else that it hears. */
  function isStopped(): boolean {
    if (stoppedAt === undefined && host.isAborted()) {
      stoppedAt = Date.now()
      say({ kind: "stop" })
    }
    return stoppedAt !== undefined
  }

  async function answer({ id, name, args }: Extract<FromScriptWorker, { kind: "call" }>): Promise<void> {
    if (isStopped()) return say({ kind: "answer", id, ok: false, result: "" })
    calls++
    openCalls++
    const outcome = await host.callTool(name, args)
    openCalls--
    answeredAt = Date.now()
    isStopped()
    say({ kind: "answer", id, ...outcome })
  }

  /** Why a script that should have ended by itself is ended now. */
  function overdue(): string | null {
    const late = Date.now() - PATIENCE_MS
    if (isStopped()) return stoppedAt! < late ? STOPPED_BY_USER : null
    const isOver = openCalls === 0 && Math.max(started + SCRIPT_LIMITS.ms, answeredAt) < late
    return isOver ? timeIsOver(SCRIPT_LIMITS.ms) : null
  }

  try {
    return await new Promise<ScriptOutcome>((resolve) => {
      const fail = (error: string) => {
        const ms = Date.now() - started
        resolve({
          ok: false,
          text: formatScriptResult({ ok: false, error, calls, ms, logs: [], logsTruncated: false }),
        })
      }
      worker.onerror = ({ message }) => fail(`Internal script error: ${message}`)
      worker.onmessage = ({ data }: MessageEvent<FromScriptWorker>) => {
        if (data.kind === "done") resolve({ ok: data.ok, text: data.text })
        else void answer(data)
      }
      watch = setInterval(() => {
        const reason = overdue()
        if (reason) fail(`The script was stopped: ${reason}.`)
      }, WATCH_MS)
      say({ kind: "run", code, toolNames: host.toolNames })
    })
  } finally {
    clearInterval(watch)
    worker.terminate()
  }
}
