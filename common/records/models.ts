/** Reasoning effort, always in this order. */
export const EFFORT_VALUES = ["none", "minimal", "low", "medium", "high", "xhigh", "max"] as const
export type EffortLevel = (typeof EFFORT_VALUES)[number]

/** One model row of any list that the page shows. */
export interface ModelInfo {
  readonly id: string
  readonly provider: string
  readonly name: string
  /** The slug sent as the request's model; without one the id is sent. */
  readonly orSlug?: string
  readonly contextK?: number
  readonly tier: 1 | 2 | 3
  readonly inUsd?: number
  readonly outUsd?: number
  readonly effort: readonly EffortLevel[]
  readonly badge?: string
  readonly description?: string
  readonly retired?: true
  readonly unavailable?: true
  readonly reasoningToggle?: true
  readonly audioIn?: boolean
  readonly byo?: {
    readonly group: string
    readonly groupLabel: string
    readonly provider: string
    readonly modelId: string
    readonly reasoning: boolean
    readonly ultrafast?: boolean
  }
  readonly isVrel?: boolean
  readonly vrelFamily?: string
  readonly vrelDbId?: string
}

/** One entry of OpenRouter's public list. */
export interface OpenRouterModel {
  readonly id: string
  readonly name: string
  readonly provider: string
  readonly contextK?: number
  /** US dollars for a million tokens. */
  readonly inUsd?: number
  readonly outUsd?: number
  readonly reasoning: boolean
  /** Null when nobody says, which is not the same as no. */
  readonly audioIn: boolean | null
  /** Null: thinking has no levels. */
  readonly efforts: readonly string[] | null
  readonly defaultEffort: string | null
  readonly reasoningToggle: boolean
  readonly reasoningMandatory: boolean
}

export type ContentPart =
  | { readonly type: "text"; readonly text: string; readonly cache_control?: unknown }
  | { readonly type: "image_url"; readonly image_url: { readonly url: string } }
  | { readonly type: "input_audio"; readonly input_audio: { readonly data: string; readonly format: string } }

export interface MessageToolCall {
  id: string
  type: "function"
  function: { name: string; arguments: string }
  extra_content?: object
}

/** What a provider sends with an answer for its own later use. It goes back with that answer, unchanged. */
export interface ProviderNotes {
  /** The thinking. */
  reasoning_content?: string
  /** A router's blocks of thinking, some of them sealed. */
  reasoning_details?: readonly object[]
}

/** One message sent to a model. The agent loop shortens old ones in place, so the fields can be written. */
export interface ModelMessage extends ProviderNotes {
  role: "system" | "user" | "assistant" | "tool"
  content: string | ContentPart[] | null
  tool_calls?: MessageToolCall[]
  tool_call_id?: string
  /** From when to when the call ran whose result this is. No provider gets it, nor the files. */
  ranAt?: readonly [from: number, to: number]
  /** What the call has read or written, or those that its script has made, each with its date by then. */
  files?: Readonly<Record<string, number>>
}

/** One tool call as the model wrote it: `arguments` is the JSON text of one object. */
export interface ToolCall {
  readonly id: string
  readonly name: string
  readonly arguments: string
  /** What the provider has attached to the call, to get it back with the next request. */
  readonly extraContent?: object
}

export interface ToolSchema {
  readonly type: "function"
  readonly function: {
    readonly name: string
    readonly description: string
    readonly parameters: { readonly [key: string]: unknown }
  }
}

/** The body of one streamed model request, as the page hands it to the host. */
export interface ModelRequest {
  model: string
  byoGroup?: string
  messages: ModelMessage[]
  tools?: readonly ToolSchema[]
  temperature?: number
  reasoning_effort?: EffortLevel
  max_completion_tokens?: number
  max_tokens?: number
  reasoning?: Record<string, unknown>
  provider?: Record<string, unknown>
  service_tier?: string
  plugins?: readonly Record<string, unknown>[]
  fallbackModels?: readonly string[]
  orgId?: string | null
  /** For work that nobody waits for: until when a provider that is away is waited for. */
  waitsUntil?: number
  vrel_skills?: unknown
  vrel_route_hint?: unknown
  vrel_chat_title?: string
}

/** Token usage in the field names of chat completions, summed over the attempts of a turn. */
export interface RawUsage {
  prompt_tokens?: number
  completion_tokens?: number
  cost?: number
  prompt_tokens_details?: { cached_tokens?: number }
  cache_creation_input_tokens?: number
  [field: string]: unknown
}

/** The page's form of the usage of one request. */
export interface ModelUsage {
  readonly inputTokens: number
  readonly outputTokens: number
  readonly cacheReadTokens: number
  readonly cacheCreateTokens: number
  readonly costUsd: number
  readonly isCostUnknown?: true
  readonly genMs?: number
  readonly ttftMs?: number
}

/** The outcome of one model turn. */
export interface CompletionResult {
  readonly content: string
  readonly toolCalls: readonly ToolCall[]
  readonly notes: ProviderNotes
  readonly finishReason: string
  readonly usage: RawUsage | null
  readonly modelUsed: string
  readonly genMs?: number
  readonly ttftMs?: number
  readonly reasoningChars: number
}

/** One event of a model turn; the last one is `done` or `error`. */
export type EngineEvent =
  | { readonly type: "text"; readonly text: string }
  | { readonly type: "reasoning"; readonly text: string }
  | { readonly type: "tool_begin"; readonly index: number }
  | {
      readonly type: "tool_stream"
      readonly index: number
      readonly id: string
      readonly name: string
      readonly chars: number
    }
  | {
      readonly type: "tier_unavailable"
      readonly tier: string
      readonly fallback: string | null
      readonly detail: string
    }
  /** The provider does not take a part of the request, so the answer comes without. */
  | { readonly type: "left_out"; readonly notice: string }
  | {
      readonly type: "retry"
      readonly attempt: number
      readonly maxAttempts: number
      readonly delayMs: number
      readonly model: string
      readonly reason: string
    }
  /** The provider is away. It is asked again after this pause. */
  | { readonly type: "away"; readonly delayMs: number }
  | { readonly type: "fallback"; readonly from: string; readonly to: string; readonly reason: string }
  /** What a turn has spent so far on answers that broke off. It is part of the usage of `done`. */
  | { readonly type: "spent"; readonly usage: RawUsage }
  /** An answer was stopped before anybody told what it uses. */
  | { readonly type: "uncounted" }
  | ({ readonly type: "done" } & CompletionResult)
  | { readonly type: "error"; readonly error: string }
