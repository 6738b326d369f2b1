import type { HostBridge } from "../../common/bridge.ts"
import type { EngineEvent, ModelMessage, ModelRequest } from "../../common/records/models.ts"

/** One scripted answer of a model. */
export interface FakeAnswer {
  readonly text?: string
  readonly calls?: readonly (readonly [name: string, args: unknown])[]
  readonly finish?: string
  readonly modelUsed?: string
  readonly error?: string
  /** In dollars, for an answer that fails. */
  readonly spent?: number
  /** Runs when the request arrives. With `never` the answer does not come, or not beyond its text. */
  readonly during?: () => void
  readonly never?: boolean
}

/** For tests: a page bridge whose model answers from a script, and a readable log of what it was sent. */
export function fakeModel(answers: readonly FakeAnswer[], bridge: Partial<HostBridge> = {}) {
  const requests: ModelRequest[] = []
  const log: string[][] = []
  let calls = 0
  const aiStream: HostBridge["aiStream"] = (request, onEvent) => {
    let stopped = false
    const answer = answers[requests.length] ?? { error: "The script has no answer left." }
    requests.push(request)
    log.push(request.messages.map(messageLine))
    queueMicrotask(() => {
      answer.during?.()
      if (stopped) return
      if (answer.never) {
        if (answer.text) onEvent({ type: "text", text: answer.text })
        return
      }
      for (const event of eventsOf(answer)) onEvent(event)
    })
    return () => {
      stopped = true
    }
  }

  function eventsOf({
    text = "",
    calls: called = [],
    finish,
    modelUsed,
    error,
    spent: cost,
  }: FakeAnswer): EngineEvent[] {
    if (error) return [...(cost ? [{ type: "spent" as const, usage: { cost } }] : []), { type: "error", error }]
    const toolCalls = called.map(([name, args]) => ({
      id: `c${++calls}`,
      name,
      arguments: typeof args === "string" ? args : JSON.stringify(args),
    }))
    return [
      ...(text ? [{ type: "text" as const, text }] : []),
      {
        type: "done",
        content: text,
        toolCalls,
        notes: {},
        finishReason: finish ?? (called.length ? "tool_calls" : "stop"),
        usage: { prompt_tokens: 100, completion_tokens: 20, cost: 0.001 },
        modelUsed: modelUsed ?? "",
        reasoningChars: 0,
      },
    ]
  }

  Object.defineProperty(window, "pmr", {
    configurable: true,
    value: { isDesktop: true, toolSchemas: async () => [], aiStream, ...bridge },
  })
  return { requests, log }
}

/** "user: text", "assistant: text → name(arguments)", "tool c1: result". */
export function messageLine({ role, content, tool_calls, tool_call_id }: ModelMessage): string {
  const text = Array.isArray(content)
    ? content.map((part) => (part.type === "text" ? part.text : `<${part.type}>`)).join(" ")
    : (content ?? "")
  const called = tool_calls?.map((call) => ` → ${call.function.name}(${call.function.arguments})`).join("") ?? ""
  return `${role}${tool_call_id ? ` ${tool_call_id}` : ""}: ${text}${called}`
}
