import { type Program, parse } from "acorn"
import { messageOf } from "../../../common/failure.ts"
import { isRecord, type JsonRecord, listOf, parseJson } from "../../../common/json.ts"
import { isForeignTool } from "../../../common/tools/access.ts"
import { withoutMiddle } from "../../../common/withoutMiddle.ts"
import { SCRIPT_LIMITS, ScriptBudget, type ScriptLimits } from "./budget.ts"
import { buildGlobals } from "./builtins.ts"
import { drive, type Evaluation, Outside } from "./evaluation.ts"
import { ToolScriptInterpreter } from "./interpreter.ts"
import { parallelMap } from "./parallelMap.ts"
import { asText, ScriptLog } from "./scriptLog.ts"
import type { ScriptRunResult } from "./scriptResult.ts"
import { ScriptScope } from "./scriptScope.ts"
import { ReturnSignal, ScriptStop, ScriptThrow } from "./signals.ts"
import { plainData } from "./toolArguments.ts"

/** What a script can do in the world. */
export interface ScriptHost {
  readonly toolNames: readonly string[]
  readonly isAborted: () => boolean
  readonly callTool: (name: string, args: JsonRecord) => Promise<ScriptToolAnswer>
}

export interface ScriptToolAnswer {
  readonly ok: boolean
  readonly result: string
  /** What there is to know of the result and does not stand in it, such as that it is only a part. */
  readonly notes?: readonly string[] | undefined
}

const MAX_SLEEP_MS = 30_000

/** Runs one small program that calls tools. Never fails: whatever goes wrong is in the result. */
export async function runToolScript(
  code: string,
  host: ScriptHost,
  limits: Partial<ScriptLimits> = {},
): Promise<ScriptRunResult> {
  const started = Date.now()
  const allLimits = { ...SCRIPT_LIMITS, ...limits }
  const budget = new ScriptBudget(allLimits, host.isAborted)
  const log = new ScriptLog(allLimits.logChars)
  const notes = new Set<string>()
  const outcome = await run()
  return {
    ...outcome,
    notes: [...notes],
    logs: log.lines,
    logsTruncated: log.truncated,
    calls: budget.calls,
    ms: Date.now() - started,
  }

  async function run(): Promise<{ ok: true; value: unknown } | { ok: false; error: string }> {
    let program: Program
    try {
      program = parseScript(code)
    } catch (error) {
      return { ok: false, error: syntaxError(error, code) }
    }
    const interpreter = new ToolScriptInterpreter(code, budget, {
      runTool: (name, argument, fail) => runTool(name, argument, fail, host, budget, notes),
      parallelMap: (args, call, fail) => parallelMap(args, call, fail, budget),
      sleep: ([ms]) => pause(ms, budget),
    })
    const scope = new ScriptScope(buildGlobals(host.toolNames, log.appendLog, budget))
    try {
      await drive(interpreter.execBlock(program.body, scope), budget.pauseIfDue)
      return { ok: true, value: undefined }
    } catch (signal) {
      if (signal instanceof ReturnSignal) return { ok: true, value: signal.value }
      return { ok: false, error: failureText(signal) }
    }
  }
}

function parseScript(code: string): Program {
  return parse(code, {
    ecmaVersion: 2022,
    sourceType: "script",
    locations: true,
    allowAwaitOutsideFunction: true,
    allowReturnOutsideFunction: true,
  })
}

function syntaxError(error: unknown, code: string): string {
  const { message, loc } = error as { message: string; loc?: { line: number } }
  const source = loc && code.split("\n")[loc.line - 1]?.trim().slice(0, 200)
  return `Syntax error: ${message}${source ? `\n  ${source}` : ""}`
}

function failureText(signal: unknown): string {
  if (signal instanceof ScriptStop) return `The script was stopped: ${signal.reason}.`
  if (signal instanceof ScriptThrow) return describeThrown(signal.value)
  return `Internal script error: ${messageOf(signal)}`
}

function describeThrown(value: unknown): string {
  return value instanceof Error ? value.message || String(value) : asText(value)
}

function* pause(ms: unknown, budget: ScriptBudget): Evaluation {
  const length = Math.min(Math.max(Number(ms) || 0, 0), MAX_SLEEP_MS)
  budget.testAbort()
  yield new Outside(new Promise((resolve) => setTimeout(resolve, length)))
  budget.testAbort()
  return undefined
}

function* runTool(
  name: string,
  argument: unknown,
  fail: (message: string) => never,
  { toolNames, callTool }: ScriptHost,
  budget: ScriptBudget,
  notes: Set<string>,
): Evaluation {
  if (!toolNames.includes(name)) {
    fail(`there is no tool called "${name}" available to a script. Available: ${toolNames.join(", ")}`)
  }
  budget.toolCall()
  const given = argument ?? {}
  const args = typeof given === "object" ? plainData(given, `tools.${name}()`, fail, budget) : undefined
  if (!isRecord(args)) {
    return fail(`tools.${name}() takes one object of arguments, e.g. tools.${name}({ path: "src/app.ts" })`)
  }
  const answer = yield new Outside(callTool(name, args))
  budget.testAbort()
  const { ok, result, notes: found = [] } = answer as ScriptToolAnswer
  if (!ok) throw new ScriptThrow(new Error(result.replace(/^ERROR:\s*/, "") || `${name} failed`))
  budget.count(result)
  const value = TEXT_TOOLS.includes(name) ? result : scriptValueOf(result)
  const told = isForeignTool(name) || FOREIGN_TEXTS.includes(name) ? [] : toldIn(value, args)
  for (const note of [...found, ...told]) notes.add(`${name}: ${note}`)
  return value
}

/** A file in JSON is a text too: it is searched and written back. */
const TEXT_TOOLS: readonly string[] = ["read_file"]

/** What they answer in JSON is data of others. */
const FOREIGN_TEXTS: readonly string[] = ["fetch_url", "run_shell"]
const MAX_NOTE_CHARS = 300

/** What an answer in JSON tells the model, which no script reads: mostly that there is more. */
function toldIn(value: unknown, args: JsonRecord): readonly string[] {
  if (!isRecord(value)) return []
  const { note, notes, more, truncated } = value
  const isPart = more === true || truncated === true
  const words = [note, ...listOf(notes), more, truncated].filter(
    (one) => typeof one === "string" && one !== "",
  ) as string[]
  const shown = words.map((word) => withoutMiddle(word, MAX_NOTE_CHARS))
  return isPart ? [...shown, `not all is in the answer to ${withoutMiddle(asText(args), MAX_NOTE_CHARS)}`] : shown
}

/** An answer in JSON becomes a record or a list, anything else stays text. */
const scriptValueOf = (result: string): unknown => (/^\s*[{[]/.test(result) && parseJson(result)) || result
