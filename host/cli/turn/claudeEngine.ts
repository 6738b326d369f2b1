import { isRecord, type JsonRecord, listOf, recordOf, textOf } from "../../../common/json.ts"
import type { CliEngineEvent } from "../../../common/records/terminals.ts"
import { shownOutput } from "../../../common/tools/shownOutput.ts"
import { type CliTurnOptions, count, type Engine, type EngineOutput, type EngineReader, NEW_MESSAGE } from "./engine.ts"

// Shell tools of every platform, and the question that becomes a card in the chat.
const ALLOWED_TOOLS =
  "Bash,PowerShell,Read,Edit,Write,Glob,Grep,WebFetch,WebSearch,TodoWrite,NotebookEdit,AskUserQuestion"

export const claudeEngine: Engine = {
  name: "Claude",
  args: (turn) => [
    "-p",
    ...["--output-format", "stream-json"],
    "--verbose",
    "--include-partial-messages",
    // Nobody could answer it in a terminal, so every call is allowed.
    ...["--permission-mode", turn.planMode ? "plan" : "bypassPermissions"],
    ...["--allowedTools", ALLOWED_TOOLS],
    ...option("--resume", turn.sessionId),
    ...(turn.sessionId && turn.forkSession ? ["--fork-session"] : []),
    ...option("--model", turn.model),
    ...option("--effort", turn.effort),
    ...option("--append-system-prompt-file", turn.appendSystemPromptFile),
    ...option("--append-system-prompt", turn.persona?.trim()),
    ...(turn.addDirs ?? []).flatMap((folder) => option("--add-dir", folder)),
    ...option("--fallback-model", turn.fallbackModel),
  ],
  input: ({ prompt }) => prompt,
  read: (turn) => new ClaudeReader(turn),
  installAdvice: "Install Claude Code and sign in once (run `claude` in a terminal).",
  signIn: {
    words: /login|auth|credential|api key/i,
    advice: "Sign in to Claude first: run `claude` in a terminal and complete the login.",
  },
}

const option = (name: string, value: string | undefined): readonly string[] => (value ? [name, value] : [])

class ClaudeReader implements EngineReader {
  currentSession: string | null
  #streamedText = false
  /** Of the last call of the model itself: what the conversation takes up. Sub-agents have conversations of their own. */
  #lastApiUsage: JsonRecord | undefined

  constructor({ sessionId }: CliTurnOptions) {
    this.currentSession = sessionId ?? null
  }

  handleLine(line: JsonRecord): readonly EngineOutput[] {
    this.currentSession = textOf(line.session_id) || this.currentSession
    switch (line.type) {
      case "system":
        if (line.subtype !== "init") return []
        return [{ type: "init", sessionId: textOf(line.session_id) || null, model: textOf(line.model) }]
      case "stream_event":
        return line.parent_tool_use_id ? [] : this.#piece(recordOf(line.event))
      case "assistant":
        return this.#calls(line)
      case "user":
        return blocksOf(line).flatMap((block) => resultOf(block, line))
      case "result":
        return [this.#end(line)]
      default:
        return []
    }
  }

  #piece(event: JsonRecord): readonly EngineOutput[] {
    if (event.type === "content_block_start") return [NEW_MESSAGE]
    const delta = recordOf(event.delta)
    const text = textOf(delta.text)
    const thinking = textOf(delta.thinking)
    if (delta.type === "text_delta" && text) {
      this.#streamedText = true
      return [{ type: "text", text }]
    }
    return delta.type === "thinking_delta" && thinking ? [{ type: "thinking", text: thinking }] : []
  }

  /** Calls are read here, where their arguments are complete; text only when none has arrived in pieces. */
  #calls(line: JsonRecord): readonly EngineOutput[] {
    // A failure comes as a message first, and then once more as the result.
    if (line.is_api_error_message) return []
    const isOwn = !line.parent_tool_use_id
    const { usage } = recordOf(line.message)
    if (isOwn && isRecord(usage)) this.#lastApiUsage = usage
    return blocksOf(line).flatMap((block): readonly EngineOutput[] => {
      if (block.type === "tool_use") {
        const call = { id: textOf(block.id), name: textOf(block.name), input: block.input }
        return [{ type: "tool_begin", ...call, ...parentOf(line) }]
      }
      const text = block.type === "text" && isOwn && !this.#streamedText ? textOf(block.text) : ""
      return text ? [NEW_MESSAGE, { type: "text", text }] : []
    })
  }

  #end(line: JsonRecord): CliEngineEvent {
    const sessionId = this.currentSession
    const subtype = textOf(line.subtype)
    const result = textOf(line.result)
    if (line.is_error || (subtype && subtype !== "success")) {
      const errors = listOf(line.errors).map(textOf).filter(Boolean).join("\n")
      return { type: "error", error: result || errors || subtype || "Claude returned an error", sessionId }
    }
    const usage = recordOf(line.usage)
    const last = this.#lastApiUsage ?? usage
    const windows = Object.values(recordOf(line.modelUsage)).map((model) => count(recordOf(model).contextWindow))
    return {
      type: "done",
      result,
      sessionId,
      usage: {
        input: count(usage.input_tokens),
        output: count(usage.output_tokens),
        cacheRead: count(usage.cache_read_input_tokens),
        cacheCreate: count(usage.cache_creation_input_tokens),
      },
      contextTokens:
        count(last.input_tokens) + count(last.cache_read_input_tokens) + count(last.cache_creation_input_tokens),
      contextWindow: Math.max(0, ...windows),
      costUsd: count(line.total_cost_usd),
      numTurns: count(line.num_turns),
      durationMs: count(line.duration_ms),
    }
  }
}

const blocksOf = (line: JsonRecord) => listOf(recordOf(line.message).content).filter(isRecord)

function parentOf({ parent_tool_use_id }: JsonRecord): { readonly parentId?: string } {
  const parentId = textOf(parent_tool_use_id)
  return parentId ? { parentId } : {}
}

function resultOf(block: JsonRecord, line: JsonRecord): readonly CliEngineEvent[] {
  if (block.type !== "tool_result") return []
  const parts = listOf(block.content).filter(isRecord)
  const texts = parts.flatMap((part) => (part.type === "text" ? [textOf(part.text)] : []))
  const result = shownOutput(textOf(block.content) || texts.join("\n"))
  return [{ type: "tool_end", id: textOf(block.tool_use_id), ok: !block.is_error, result, ...parentOf(line) }]
}
