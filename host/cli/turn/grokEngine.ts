import { GROK_DOWNLOAD_PAGE } from "../../../common/cliEngines.ts"
import { asText, type JsonRecord, listOf, recordOf, textOf } from "../../../common/json.ts"
import type { CliEngineEvent } from "../../../common/records/terminals.ts"
import { shownOutput } from "../../../common/tools/shownOutput.ts"
import { type CliTurnOptions, count, type Engine, type EngineOutput, type EngineReader, NEW_MESSAGE } from "./engine.ts"

export const grokEngine: Engine = {
  name: "Grok",
  args: ({ promptFile = "", sessionId, isNewSession, model, effort }) => [
    // On the command line, a prompt that begins with a dash would be read as an option.
    ...["--prompt-file", promptFile],
    ...["--output-format", "streaming-json"],
    "--always-approve",
    "--no-auto-update",
    ...(sessionId ? [isNewSession ? "-s" : "-r", sessionId] : []),
    ...(model ? ["-m", model] : []),
    ...(effort ? ["--reasoning-effort", effort] : []),
  ],
  read: (turn) => new GrokReader(turn),
  installAdvice: `Install Grok Build (${GROK_DOWNLOAD_PAGE}) and run \`grok\` once to sign in.`,
  signIn: {
    words: /login|auth|credential/i,
    advice: "Sign in first: run `grok` in a terminal and complete the login.",
  },
}

/** Hardly anything is written about this output. Two forms are known, and some fields under several names. */
class GrokReader implements EngineReader {
  readonly currentSession: string | null
  /** Calls without a result yet, oldest first, because results may come without an id. */
  readonly #pendingTools: string[] = []
  #toolSeq = 0
  #hasBegun = false
  /** Of the last call of the model: what the conversation takes up. */
  #lastUsage: JsonRecord | undefined

  constructor({ sessionId }: CliTurnOptions) {
    this.currentSession = sessionId ?? null
  }

  handleLine(line: JsonRecord): readonly EngineOutput[] {
    const output = this.#read(line)
    const [first] = output
    if (this.#hasBegun || !first) return output
    this.#hasBegun = true
    // An agent that has begun to answer has its session, whether it says so or not.
    return first.type === "init" || first.type === "error"
      ? output
      : [{ type: "init", sessionId: this.currentSession }, ...output]
  }

  #read(line: JsonRecord): readonly EngineOutput[] {
    const sessionId = this.currentSession
    switch (line.type) {
      case "thought":
        return piece("thinking", line.data)
      case "text":
        return piece("text", line.data)
      case "tool_call": {
        const name = textOf(line.toolName) || textOf(line.title) || "tool"
        return [{ type: "tool_begin", id: asText(line.toolCallId), name, input: line.rawInput ?? {} }]
      }
      case "tool_call_update":
        return resultOf(line)
      case "usage":
        this.#lastUsage = recordOf(line.usage)
        return [NEW_MESSAGE]
      case "error":
        return [{ type: "error", error: textOf(line.message) || "Grok returned an error", sessionId }]
      case "session.start":
        return [{ type: "init", sessionId }]
      case "model.thinking":
        return piece("thinking", line.text ?? line.content ?? line.message ?? line.thinking)
      case "model.message":
        return [NEW_MESSAGE, ...piece("text", line.text ?? line.content ?? line.message)]
      case "tool.call": {
        const id = asText(line.id) || `grok_t${this.#toolSeq++}`
        this.#pendingTools.push(id)
        const name = written(line.tool ?? line.name) || "tool"
        return [{ type: "tool_begin", id, name, input: line.args ?? line.arguments ?? {} }]
      }
      case "tool.result": {
        const id = asText(line.id) || this.#pendingTools.shift()
        const result = shownOutput(written(line.result ?? line.output ?? line.content))
        return id ? [{ type: "tool_end", id, ok: !line.error && line.is_error !== true, result }] : []
      }
      case "end":
      case "session.end":
        return [doneOf(recordOf(line.usage), this.#lastUsage, sessionId)]
      default:
        return []
    }
  }
}

/** Text as it is; anything else as its JSON. */
const written = (value: unknown): string =>
  typeof value === "string" ? value : value === undefined || value === null ? "" : JSON.stringify(value)

function piece(type: "text" | "thinking", value: unknown): readonly CliEngineEvent[] {
  const text = written(value)
  return text ? [{ type, text }] : []
}

/** A call is told of several times while it runs. */
function resultOf({ toolCallId, status, content, rawOutput }: JsonRecord): readonly CliEngineEvent[] {
  if (status !== "completed" && status !== "failed") return []
  const texts = listOf(content).map((part) => textOf(recordOf(recordOf(part).content).text))
  const ok = status === "completed" && !recordOf(rawOutput).exit_code
  return [{ type: "tool_end", id: asText(toolCallId), ok, result: shownOutput(texts.filter(Boolean).join("\n")) }]
}

function doneOf(usage: JsonRecord, lastCall: JsonRecord | undefined, sessionId: string | null): CliEngineEvent {
  const { input, cacheRead, cacheCreate } = tokensOf(lastCall ?? usage)
  const contextTokens = input + cacheRead + cacheCreate
  return { type: "done", result: "", sessionId, usage: tokensOf(usage), contextTokens, contextWindow: 0 }
}

const tokensOf = (usage: JsonRecord) => ({
  input: count(usage.input_tokens ?? usage.prompt_tokens),
  output: count(usage.output_tokens ?? usage.completion_tokens),
  cacheRead: count(usage.cache_read_input_tokens ?? usage.cached_input_tokens),
  cacheCreate: count(usage.cache_creation_input_tokens),
})
