import { asText, type JsonRecord, recordOf } from "../../../common/json.ts"
import type { CliEngineEvent } from "../../../common/records/terminals.ts"
import { count, type Engine, type EngineReader, type EngineTurn, toolResult } from "./engine.ts"

const DOWNLOAD_PAGE = "https://x.ai"

export const grok: Engine = {
  name: "Grok",
  args: ({ prompt, sessionId, model, effort }) => [
    ...["-p", prompt],
    ...["--output-format", "streaming-json"],
    "--always-approve",
    "--no-auto-update",
    ...(sessionId ? ["-s", sessionId] : []),
    ...(model ? ["-m", model] : []),
    ...(effort ? ["--reasoning-effort", effort] : []),
  ],
  read: (turn) => new GrokReader(turn),
  installAdvice: `Install Grok Build (${DOWNLOAD_PAGE}) and run \`grok\` once to sign in.`,
  signIn: {
    words: /login|auth|credential/i,
    advice: "Sign in first: run `grok` in a terminal and complete the login.",
  },
}

/** Hardly anything is written about this output, so every field is looked for under several names. */
class GrokReader implements EngineReader {
  readonly sessionId: string | null
  /** Calls without a result yet, oldest first, because results may come without an id. */
  readonly #open: string[] = []
  #madeIds = 0

  constructor({ sessionId }: EngineTurn) {
    this.sessionId = sessionId ?? null
  }

  take(line: JsonRecord): readonly CliEngineEvent[] {
    const { sessionId } = this
    switch (line.type) {
      case "session.start":
        return [{ type: "init", sessionId }]
      case "model.thinking":
        return piece("thinking", line.text ?? line.content ?? line.message ?? line.thinking)
      case "model.message":
        return piece("text", line.text ?? line.content ?? line.message)
      case "tool.call": {
        const id = asText(line.id) || `grok_t${this.#madeIds++}`
        this.#open.push(id)
        const name = written(line.tool ?? line.name) || "tool"
        return [{ type: "tool_begin", id, name, input: line.args ?? line.arguments ?? {} }]
      }
      case "tool.result": {
        const id = asText(line.id) || this.#open.shift()
        const result = toolResult(written(line.result ?? line.output ?? line.content))
        return id ? [{ type: "tool_end", id, ok: !line.error && line.is_error !== true, result }] : []
      }
      case "session.end":
        return [doneOf(recordOf(line.usage), sessionId)]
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

function doneOf(usage: JsonRecord, sessionId: string | null): CliEngineEvent {
  const input = count(usage.input_tokens ?? usage.prompt_tokens)
  const cacheRead = count(usage.cached_input_tokens)
  const output = count(usage.output_tokens ?? usage.completion_tokens)
  return {
    type: "done",
    result: "",
    sessionId,
    usage: { input, output, cacheRead, cacheCreate: 0 },
    contextTokens: input + cacheRead,
    contextWindow: 0,
  }
}
