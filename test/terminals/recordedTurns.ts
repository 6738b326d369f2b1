import type { CliEngineId } from "../../common/records/chat.ts"
import type { AgentPart } from "../fakeAgents.ts"

/**
 * What Claude Code 2.1.358, Codex 0.177.3 and Grok Build 1.0.41 wrote, less the fields that nobody reads. The model ran
 * one command and then wrote two messages. Each of its calls read 1,500 tokens, 1,000 of them from the cache.
 */
interface Recording {
  /** The turn of that number in its session. */
  turn(number: number): AgentPart
  readonly lostSession: AgentPart
}

const SESSION = "01a2b3a2-3c92-74e3-989d-a49bcf33f786"
const command = "echo tool-ran"
const call = { input_tokens: 500, cache_read_input_tokens: 1000, output_tokens: 20 }
const twoCalls = { input_tokens: 1000, cache_read_input_tokens: 2000, output_tokens: 40 }

const claudeText = (text: string) => [
  { type: "stream_event", event: { type: "content_block_start", content_block: { type: "text", text: "" } } },
  { type: "stream_event", event: { type: "content_block_delta", delta: { type: "text_delta", text } } },
  { type: "assistant", message: { content: [{ type: "text", text }], usage: call }, parent_tool_use_id: null },
]

const codexUsage = (calls: number) => ({
  input_tokens: 1500 * calls,
  cached_input_tokens: 1000 * calls,
  output_tokens: 20 * calls,
})

const grokUpdate = (status: string | null, text: string) => ({
  type: "tool_call_update",
  toolCallId: "c3",
  status,
  content: [{ type: "content", content: { type: "text", text } }],
})

export const recordings: Readonly<Record<CliEngineId, Recording>> = {
  claude: {
    turn: () => ({
      says: [
        { type: "system", subtype: "init", session_id: SESSION, model: "claude-opus-5-6" },
        { type: "assistant", message: { content: [{ type: "tool_use", id: "t", name: "Bash", input: { command } }] } },
        { type: "user", message: { content: [{ tool_use_id: "t", type: "tool_result", content: "tool-ran\n" }] } },
        ...claudeText("Let me look."),
        ...claudeText("Second paragraph."),
        { type: "result", subtype: "success", is_error: false, session_id: SESSION, usage: twoCalls },
      ],
    }),
    lostSession: {
      says: [
        {
          type: "result",
          subtype: "error_during_execution",
          is_error: true,
          errors: [`No conversation found with session ID: ${SESSION}`],
        },
      ],
      code: 1,
    },
  },
  codex: {
    turn: (number) => ({
      says: [
        { type: "thread.started", thread_id: SESSION },
        { type: "turn.started" },
        { type: "item.started", item: { id: "item_0", type: "command_execution", command, exit_code: null } },
        {
          type: "item.completed",
          item: { id: "item_0", type: "command_execution", aggregated_output: "tool-ran\n", exit_code: 0 },
        },
        { type: "item.completed", item: { id: "item_1", type: "agent_message", text: "Let me look." } },
        { type: "item.completed", item: { id: "item_2", type: "agent_message", text: "Second paragraph." } },
        { type: "turn.completed", usage: codexUsage(2 * number) },
      ],
      writes: {
        [`.codex/sessions/2026/12/26/rollout-2026-12-26T18-34-43-${SESSION}.jsonl`]: JSON.stringify({
          type: "event_msg",
          payload: {
            type: "token_count",
            info: { total_token_usage: codexUsage(2 * number), last_token_usage: codexUsage(1) },
          },
        }),
      },
    }),
    lostSession: {
      errors: `Error: thread/resume: thread/resume failed: no rollout found for thread id ${SESSION} (code -32600)\n`,
      code: 1,
    },
  },
  grok: {
    turn: () => ({
      says: [
        { type: "available_commands", tools: ["run_terminal_command"], commands: ["compact"] },
        { type: "tool_call", toolCallId: "c3", toolName: "run_terminal_command", rawInput: { command } },
        grokUpdate(null, "say"),
        grokUpdate("in_progress", ""),
        grokUpdate("completed", "tool-ran\n"),
        { type: "text", data: "Let me " },
        { type: "text", data: "look." },
        { type: "usage", usage: call },
        { type: "text", data: "Second paragraph." },
        { type: "usage", usage: call },
        { type: "end", stopReason: "end_turn", sessionId: SESSION, usage: twoCalls },
      ],
    }),
    lostSession: {
      errors: `Session "${SESSION}" not found locally, restoring conversation from remote...\nError: Failed to authenticate for session restore\n`,
      code: 1,
    },
  },
}
