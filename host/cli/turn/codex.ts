import { asText, isRecord, type JsonRecord, listOf, recordOf, textOf } from "../../../common/json.ts"
import type { CliEngineEvent } from "../../../common/records/terminals.ts"
import { count, type Engine, type EngineReader, type EngineTurn, toolResult } from "./engine.ts"

export const codex: Engine = {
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
  read: (turn) => new CodexReader(turn),
  installAdvice: "Install it (npm i -g @openai/codex) and run `codex login`.",
  signIn: {
    words: /login|auth|credential/i,
    advice: "Sign in first: run `codex login` in a terminal (ChatGPT sign-in bills your subscription).",
  },
}

const FATAL_WORDS = /not supported|requires a newer version|invalid_request|unauthorized|authentication/i

class CodexReader implements EngineReader {
  sessionId: string | null
  notices = ""

  constructor({ sessionId }: EngineTurn) {
    this.sessionId = sessionId ?? null
  }

  take(line: JsonRecord): readonly CliEngineEvent[] {
    const { sessionId } = this
    switch (line.type) {
      case "thread.started":
        this.sessionId = textOf(line.thread_id) || sessionId
        return [{ type: "init", sessionId: this.sessionId }]
      case "item.started":
        return begun(recordOf(line.item))
      case "item.completed":
        return completed(recordOf(line.item))
      case "turn.completed":
        return [doneOf(recordOf(line.usage), sessionId)]
      case "turn.failed":
        return [{ type: "error", error: textOf(recordOf(line.error).message) || "Codex turn failed", sessionId }]
      case "error":
        return this.#failure(line)
      default:
        return []
    }
  }

  /** The agent tells of a lost connection that it takes up again in the same way as of a refused request. */
  #failure(line: JsonRecord): readonly CliEngineEvent[] {
    const error = textOf(recordOf(line.error).message) || textOf(line.error) || textOf(line.message)
    const status = count(line.status) || count(recordOf(line.error).status)
    const isFatal = status >= 400 || line.fatal === true || FATAL_WORDS.test(error)
    if (isFatal && error) return [{ type: "error", error, sessionId: this.sessionId }]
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

function completed(item: JsonRecord): readonly CliEngineEvent[] {
  const id = asText(item.id)
  const text = textOf(item.text)
  const hasFailed = item.status === "failed"
  /** The agent tells of some calls only when they are over. */
  const whole = (name: string, input: JsonRecord, ok: boolean, result: string): readonly CliEngineEvent[] => [
    { type: "tool_begin", id, name, input },
    { type: "tool_end", id, ok, result: toolResult(result) },
  ]
  switch (kindOf(item)) {
    case "agent_message":
      return text ? [{ type: "text", text }] : []
    case "reasoning":
      return text ? [{ type: "thinking", text }] : []
    case "command_execution":
      return [
        { type: "tool_end", id, ok: !hasFailed && !item.exit_code, result: toolResult(textOf(item.aggregated_output)) },
      ]
    case "mcp_tool_call": {
      const result = toolResult(JSON.stringify(item.result ?? item.error ?? ""))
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

function doneOf(usage: JsonRecord, sessionId: string | null): CliEngineEvent {
  const input = count(usage.input_tokens)
  const cacheRead = count(usage.cached_input_tokens)
  return {
    type: "done",
    result: "",
    sessionId,
    usage: { input, output: count(usage.output_tokens), cacheRead, cacheCreate: 0 },
    contextTokens: input + cacheRead,
    contextWindow: 0,
  }
}
