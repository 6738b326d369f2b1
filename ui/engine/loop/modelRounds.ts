import { parseByoModelId } from "../../../common/models/byoModelId.ts"
import type { EffortLevel, ModelMessage, ModelRequest, ToolCall, ToolSchema } from "../../../common/records/models.ts"
import type { AgentLoopCallbacks, AgentLoopOptions } from "./agentLoop.ts"
import type { ContextRoom } from "./contextRoom.ts"
import { type StreamResult, streamModelRequest } from "./streamModelRequest.ts"

const MAX_LENGTH_CONTINUATIONS = 4

export interface RoundAnswer {
  readonly text: string
  readonly toolCalls: readonly ToolCall[]
}

export interface ModelRounds {
  /** The model that answers now: the host may have failed over to another one. */
  readonly model: () => string
  /** One answer to the conversation, continued when the output limit cut it. */
  readonly requestWithContinuations: (tools: readonly ToolSchema[], effort?: EffortLevel) => Promise<RoundAnswer>
}

/** Sends the conversation as it stands, again and again, to the model of one run. */
export function createModelRounds(
  options: AgentLoopOptions,
  callbacks: AgentLoopCallbacks,
  messages: ModelMessage[],
  room: ContextRoom,
): ModelRounds {
  let model = options.model
  let reportedUsage = false
  let reportedFilter = false

  async function send(tools: readonly ToolSchema[], effort: EffortLevel | undefined): Promise<StreamResult> {
    const result = await streamModelRequest(buildLoopRequest(options, model, messages, tools, effort), callbacks)
    if (result.usage) {
      if (tools.length) room.learn(messages, result.usage.inputTokens)
      callbacks.onUsage?.(result.usage, !reportedUsage)
      reportedUsage = true
    }
    // After a failover the run stays with the model that answered. A model on the user's own key has no substitute,
    // and its answer does not name the key that has to pay for the next request.
    if (result.modelUsed && !parseByoModelId(model)) model = result.modelUsed
    return result
  }

  async function requestWithContinuations(tools: readonly ToolSchema[], effort?: EffortLevel): Promise<RoundAnswer> {
    const length = messages.length
    const usualEffort = effort ?? options.effort
    try {
      const first = await send(tools, usualEffort)
      let text = first.content
      let last = first
      for (let continued = 0; continued < MAX_LENGTH_CONTINUATIONS; continued++) {
        if (last.finishReason !== "length" || first.toolCalls.length || callbacks.isAborted()) break
        messages.length = length
        if (text) {
          messages.push(
            { role: "assistant", content: text },
            {
              role: "user",
              content: "Continue exactly where you left off — do not repeat any text you already wrote.",
            },
          )
        } else {
          messages.push({
            role: "user",
            content:
              "Your previous response hit the output limit before any answer text was produced (the budget went to deliberation). Answer NOW, concisely and directly — reason briefly if at all.",
          })
        }
        last = await send(tools, text ? usualEffort : "low")
        text += last.content
      }
      if (last.finishReason === "content_filter" && !reportedFilter) {
        reportedFilter = true
        callbacks.onAnomaly?.("The model provider's content filter cut this answer off.")
      }
      return { text, toolCalls: first.toolCalls }
    } finally {
      messages.length = length
    }
  }

  return { model: () => model, requestWithContinuations }
}

function buildLoopRequest(
  options: AgentLoopOptions,
  model: string,
  messages: ModelMessage[],
  tools: readonly ToolSchema[],
  effort: EffortLevel | undefined,
): ModelRequest {
  const ownKey = parseByoModelId(model)
  return {
    model: ownKey?.model ?? model,
    messages,
    tools,
    ...(options.temperature !== undefined && { temperature: options.temperature }),
    ...(effort && { reasoning_effort: effort }),
    ...(ownKey
      ? { byoGroup: ownKey.group, ...(options.serviceTier && { service_tier: options.serviceTier }) }
      : {
          ...(options.provider && { provider: options.provider }),
          ...(options.plugins && { plugins: options.plugins }),
          ...(options.fallbackModels && { fallbackModels: options.fallbackModels }),
        }),
    ...(options.vrelSkills !== undefined && { vrel_skills: options.vrelSkills }),
    ...(options.vrelRouteHint !== undefined && { vrel_route_hint: options.vrelRouteHint }),
    ...(options.vrelChatTitle !== undefined && { vrel_chat_title: options.vrelChatTitle }),
  }
}
