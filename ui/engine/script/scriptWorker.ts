import { runToolScript, type ScriptToolAnswer } from "./runToolScript.ts"
import { formatScriptResult } from "./scriptResult.ts"

/** What the page says to the worker, and the worker to the page. */
export type ToScriptWorker =
  | { readonly kind: "run"; readonly code: string; readonly toolNames: readonly string[] }
  | ({ readonly kind: "answer"; readonly id: number } & ScriptToolAnswer)
  | { readonly kind: "stop" }

export type FromScriptWorker =
  | { readonly kind: "call"; readonly id: number; readonly name: string; readonly args: Record<string, unknown> }
  | { readonly kind: "done"; readonly ok: boolean; readonly text: string }

const waiting = new Map<number, (answer: ScriptToolAnswer) => void>()
let calls = 0
let stopped = false

const say = (message: FromScriptWorker) => self.postMessage(message)

self.onmessage = ({ data }: MessageEvent<ToScriptWorker>) => {
  if (data.kind === "run") void run(data.code, data.toolNames)
  else if (data.kind === "stop") stopped = true
  else {
    waiting.get(data.id)?.(data)
    waiting.delete(data.id)
  }
}

async function run(code: string, toolNames: readonly string[]): Promise<void> {
  const outcome = await runToolScript(code, {
    toolNames,
    isAborted: () => stopped,
    callTool: (name, args) =>
      new Promise((resolve) => {
        const id = ++calls
        waiting.set(id, resolve)
        say({ kind: "call", id, name, args })
      }),
  })
  say({ kind: "done", ok: outcome.ok, text: formatScriptResult(outcome) })
}
