import { asText, isRecord, type JsonRecord, listOf, recordOf, textOf } from "../../../common/json.ts"
import type { CliEngineEvent } from "../../../common/records/terminals.ts"
import { shownOutput } from "../../../common/tools/shownOutput.ts"
import { readThreadTokens } from "./codexThread.ts"
import { count, type DoneEvent, type Engine, type EngineOutput, type EngineReader, NEW_MESSAGE } from "./engine.ts"

export const codexEngine: Engine = {
  name: "Codex",
  args: ({ sessionId, model, effort }) => [
    "exec",
    ...(sessionId ? ["resume", sessionId] : []),
    "--json",
    // As a setting, because a resumed session refuses the option for it.
    ...["-c", 'sandbox_mode="danger-full-access"'],
    ...["-c", 'web_search="live"'],
    "--skip-git-repo-check",
    // Also for a resumed session, which forgets it.
    ...(model ? ["-m", model] : []),
    ...(effort ? ["-c", `model_reasoning_effort="${effort}"`] : []),
    "-",
  ],
  input({ prompt, addDirs = [] }) {
    const folders = addDirs.filter(Boolean).map((folder) => `- ${folder}`)
    if (folders.length === 0) return prompt
    return [
      "Additional working directories for this task (you have full read/write access to each):",
      ...folders,
      "",
      prompt,
    ].join("\n")
  },
  async read({ sessionId }, home) {
    const before = sessionId ? await readThreadTokens(home, sessionId) : {}
    return new CodexReader(sessionId ?? null, home, recordOf(before.total_token_usage))
  },
  installAdvice: "Install it (npm i -g @openai/codex) and run `codex login`.",
  signIn: {
    words: /login|auth|credential/i,
    advice: "Sign in first: run `codex login` in a terminal (ChatGPT sign-in bills your subscription).",
  },
}

const FATAL_WORDS = /not supported|requires a newer version|invalid_request|unauthorized|authentication/i

class CodexReader implements EngineReader {
  currentSession: string | null
  notices = ""
  readonly #home: string
  /** What the thread had used when this turn began. */
  readonly #usedBefore: JsonRecord

  constructor(sessionId: string | null, home: string, usedBefore: JsonRecord) {
    this.currentSession = sessionId
    this.#home = home
    this.#usedBefore = usedBefore
  }

  handleLine(line: JsonRecord): readonly EngineOutput[] {
    const sessionId = this.currentSession
    switch (line.type) {
      case "thread.started":
        this.currentSession = textOf(line.thread_id) || sessionId
        return [{ type: "init", sessionId: this.currentSession }]
      case "item.started":
        return begun(recordOf(line.item))
      case "item.completed":
        return completed(recordOf(line.item))
      case "turn.completed":
        return [doneOf(recordOf(line.usage), this.#usedBefore, sessionId)]
      case "turn.failed":
        return [{ type: "error", error: textOf(recordOf(line.error).message) || "Codex turn failed", sessionId }]
      case "error":
        return this.#failure(line)
      default:
        return []
    }
  }

  async complete(done: DoneEvent): Promise<DoneEvent> {
    const tokens = this.currentSession ? await readThreadTokens(this.#home, this.currentSession) : {}
    return {
      ...done,
      contextTokens: count(recordOf(tokens.last_token_usage).input_tokens) || done.contextTokens,
      contextWindow: count(tokens.model_context_window),
    }
  }

  /** The agent tells of a lost connection that it takes up again in the same way as of a refused request. */
  #failure(line: JsonRecord): readonly CliEngineEvent[] {
    const error = textOf(recordOf(line.error).message) || textOf(line.error) || textOf(line.message)
    const status = count(line.status) || count(recordOf(line.error).status)
    const isFatal = status >= 400 || line.fatal === true || FATAL_WORDS.test(error)
    if (isFatal && error) return [{ type: "error", error, sessionId: this.currentSession }]
    this.notices += `\n${error}`
    return []
  }
}

const kindOf = (item: JsonRecord) => textOf(item.item_type) || textOf(item.type)

function begun(item: JsonRecord): readonly CliEngineEvent[] {
  const id = asText(item.id)
  switch (kindOf(item)) {
    case "command_execution":
      return [{ type: "tool_begin", id, name: "shell", input: { command: item.command } }]
    case "mcp_tool_call": {
      const name = `${textOf(item.server) || "mcp"}.${textOf(item.tool) || "tool"}`
      return [{ type: "tool_begin", id, name, input: item.arguments }]
    }
    default:
      return []
  }
}

function completed(item: JsonRecord): readonly EngineOutput[] {
  const id = asText(item.id)
  const text = textOf(item.text)
  const hasFailed = item.status === "failed"
  /** The agent tells of some calls only when they are over. */
  const whole = (name: string, input: JsonRecord, ok: boolean, result: string): readonly CliEngineEvent[] => [
    { type: "tool_begin", id, name, input },
    { type: "tool_end", id, ok, result: shownOutput(result) },
  ]
  switch (kindOf(item)) {
    case "agent_message":
      return text ? [NEW_MESSAGE, { type: "text", text }] : []
    case "reasoning":
      return text ? [NEW_MESSAGE, { type: "thinking", text }] : []
    case "command_execution":
      return [
        {
          type: "tool_end",
          id,
          ok: !hasFailed && !item.exit_code,
          result: shownOutput(textOf(item.aggregated_output)),
        },
      ]
    case "mcp_tool_call": {
      const result = shownOutput(JSON.stringify(item.result ?? item.error ?? ""))
      return [{ type: "tool_end", id, ok: !hasFailed && !item.error, result }]
    }
    case "file_change": {
      const changes = listOf(item.changes).filter(isRecord)
      const path = changes.map((change) => `${textOf(change.kind) || "update"} ${textOf(change.path)}`).join(", ")
      return whole("edit", { path }, !hasFailed, path)
    }
    case "web_search":
      return whole("web_search", { query: item.query }, true, "")
    default:
      return []
  }
}

/** The figures are those of the whole thread, and the input includes what came from the cache. */
function doneOf(total: JsonRecord, before: JsonRecord, sessionId: string | null): CliEngineEvent {
  // A figure that has not grown was the turn's own: older versions count anew with each process.
  const isSum = count(total.input_tokens) > count(before.input_tokens)
  const used = (name: string) => Math.max(0, count(total[name]) - (isSum ? count(before[name]) : 0))
  const read = used("input_tokens")
  const cacheRead = used("cached_input_tokens")
  return {
    type: "done",
    result: "",
    sessionId,
    usage: { input: Math.max(0, read - cacheRead), output: used("output_tokens"), cacheRead, cacheCreate: 0 },
    contextTokens: read,
    contextWindow: 0,
  }
}
