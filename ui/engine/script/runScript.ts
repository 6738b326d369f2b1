import type { ScriptHost } from "./runToolScript.ts"
import { formatScriptResult } from "./scriptResult.ts"
import type { FromScriptWorker, ToScriptWorker } from "./scriptWorker.ts"

interface ScriptOutcome {
  readonly ok: boolean
  /** What the model reads. */
  readonly text: string
}

const WATCH_MS = 250
/** Time for a stopped script to end by itself, with what it has logged. */
const PATIENCE_MS = 2000

/**
 * Runs a tool script in a thread of its own. The sandbox already keeps it away from the page; here a search pattern that
 * never ends, which no limit of the sandbox can interrupt, does not freeze the page either, and ends with the turn.
 */
export async function runScript(code: string, host: ScriptHost): Promise<ScriptOutcome> {
  if (typeof Worker === "undefined") return runHere(code, host)
  const started = Date.now()
  const worker = new Worker(new URL("./scriptWorker.ts", import.meta.url), { type: "module" })
  const say = (message: ToScriptWorker) => worker.postMessage(message)
  let calls = 0
  let stoppedAt: number | undefined
  let watch: ReturnType<typeof setInterval> | undefined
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
        if (data.kind === "done") return resolve({ ok: data.ok, text: data.text })
        calls++
        void host.callTool(data.name, data.args).then((answer) => say({ kind: "answer", id: data.id, ...answer }))
      }
      watch = setInterval(() => {
        if (!host.isAborted()) return
        if (stoppedAt === undefined) say({ kind: "stop" })
        stoppedAt ??= Date.now()
        if (Date.now() - stoppedAt > PATIENCE_MS) fail("The script was stopped: the user stopped the turn.")
      }, WATCH_MS)
      say({ kind: "run", code, toolNames: host.toolNames })
    })
  } finally {
    clearInterval(watch)
    worker.terminate()
  }
}

async function runHere(code: string, host: ScriptHost): Promise<ScriptOutcome> {
  const { runToolScript } = await import("./runToolScript.ts")
  const outcome = await runToolScript(code, host)
  return { ok: outcome.ok, text: formatScriptResult(outcome) }
}
