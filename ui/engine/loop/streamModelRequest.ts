import type { EngineEvent, ModelRequest, ModelUsage, ProviderNotes, ToolCall } from "../../../common/records/models.ts"
import { getBridge } from "../../bridge.ts"
import { streamForTeam } from "../../models/requestOrg.ts"
import { toModelUsage } from "./modelUsage.ts"

/** Something that happened on the way to an answer. */
export type StreamNotice =
  | {
      readonly kind: "retry"
      readonly attempt: number
      readonly maxAttempts: number
      readonly delayMs: number
      readonly model: string
      readonly reason: string
    }
  | { readonly kind: "away"; readonly delayMs: number }
  | { readonly kind: "fallback"; readonly from: string; readonly to: string; readonly reason: string }
  | { readonly kind: "left_out"; readonly notice: string }
  | { readonly kind: "tier"; readonly tier: string; readonly fallback: string | null }

export interface StreamCallbacks {
  readonly onText: (text: string) => void
  readonly onThinking?: ((text: string) => void) | undefined
  /** A tool call is being written. */
  readonly onToolStream?: ((index: number, id: string, name: string, chars: number) => void) | undefined
  readonly onStreamNotice?: ((notice: StreamNotice) => void) | undefined
  /** What a request has used that fails. */
  readonly onSpent?: ((usage: ModelUsage) => void) | undefined
  /** Receives, as soon as a request has started, the function that ends it. */
  readonly registerCancel: (cancel: () => void) => void
}

export interface StreamResult {
  readonly content: string
  readonly toolCalls: readonly ToolCall[]
  readonly notes: ProviderNotes
  readonly usage: ModelUsage | null
  /** The answer was cut by the output limit ("length") or by the provider's filter ("content_filter"). */
  readonly finishReason: string | null
  readonly modelUsed: string | null
}

/** One request, streamed. When it is cancelled it answers the text that has gone to `onText` by then. */
export function streamModelRequest(request: ModelRequest, callbacks: StreamCallbacks): Promise<StreamResult> {
  const aiStream = getBridge()?.aiStream
  if (!aiStream) return Promise.reject(new Error("Not running in the desktop app."))
  return new Promise((resolve, reject) => {
    let content = ""
    const stop = streamForTeam(aiStream, request, (event) => {
      if (event.type === "text") content += event.text
      if (event.type === "done") resolve(resultOf(event))
      else if (event.type === "error") reject(new Error(event.error))
      else report(event, callbacks)
    })
    callbacks.registerCancel(() => {
      const stopped = { content, toolCalls: [], notes: {}, usage: null, finishReason: null, modelUsed: null }
      void stop().then(() => resolve(stopped))
    })
  })
}

function report(event: EngineEvent, callbacks: StreamCallbacks): void {
  if (event.type === "text") callbacks.onText(event.text)
  else if (event.type === "reasoning") callbacks.onThinking?.(event.text)
  else if (event.type === "tool_stream") callbacks.onToolStream?.(event.index, event.id, event.name, event.chars)
  else if (event.type === "spent") {
    const usage = toModelUsage(event.usage, {})
    if (usage) callbacks.onSpent?.(usage)
  }
  const notice = noticeOf(event)
  if (notice) callbacks.onStreamNotice?.(notice)
}

function noticeOf(event: EngineEvent): StreamNotice | null {
  switch (event.type) {
    case "retry": {
      const { attempt, maxAttempts, delayMs, model, reason } = event
      return { kind: "retry", attempt, maxAttempts, delayMs, model, reason }
    }
    case "away":
      return { kind: "away", delayMs: event.delayMs }
    case "fallback":
      return { kind: "fallback", from: event.from, to: event.to, reason: event.reason }
    case "left_out":
      return { kind: "left_out", notice: event.notice }
    case "tier_unavailable":
      return { kind: "tier", tier: event.tier, fallback: event.fallback ?? null }
    default:
      return null
  }
}

function resultOf(event: Extract<EngineEvent, { type: "done" }>): StreamResult {
  return {
    content: event.content || "",
    toolCalls: event.toolCalls ?? [],
    notes: event.notes ?? {},
    usage: toModelUsage(event.usage, event),
    finishReason: event.finishReason ?? null,
    modelUsed: event.modelUsed || null,
  }
}
