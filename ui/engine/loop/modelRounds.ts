import { byoModelId, parseByoModelId } from "../../../common/models/byoModelId.ts"
import { continueCutAnswer, refuseCut } from "../../../common/models/wholeAnswer.ts"
import type {
  EffortLevel,
  ModelMessage,
  ModelRequest,
  ProviderNotes,
  ToolCall,
  ToolSchema,
} from "../../../common/records/models.ts"
import type { AgentLoopCallbacks, AgentLoopOptions } from "./agentLoop.ts"
import type { ContextRoom } from "./contextRoom.ts"
import { type StreamResult, streamModelRequest } from "./streamModelRequest.ts"

export interface RoundAnswer {
  readonly text: string
  readonly toolCalls: readonly ToolCall[]
  readonly notes: ProviderNotes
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
  let reportedCut = false

  async function send(tools: readonly ToolSchema[], effort: EffortLevel | undefined): Promise<StreamResult> {
    const result = await streamModelRequest(buildLoopRequest(options, model, messages, tools, effort), {
      ...callbacks,
      onSpent: (usage) => callbacks.onUsage?.(usage, false),
    })
    if (result.usage) {
      if (tools.length) room.learn(messages, result.usage.inputTokens)
      callbacks.onUsage?.(result.usage, !reportedUsage)
      reportedUsage = true
    }
    // After a failover the run stays with the model that answered, and with the key that pays for it.
    const ownKey = parseByoModelId(model)
    if (result.modelUsed) model = ownKey ? byoModelId(ownKey.group, result.modelUsed) : result.modelUsed
    return result
  }

  async function requestWithContinuations(tools: readonly ToolSchema[], effort?: EffortLevel): Promise<RoundAnswer> {
    const length = messages.length
    const usualEffort = effort ?? options.effort
    try {
      const first = answerOf(await send(tools, usualEffort))
      const { text, finishReason } = await continueCutAnswer(first, async (more, isBrief) => {
        if (callbacks.isAborted()) return { text: "", finishReason: null }
        messages.length = length
        messages.push(...more)
        return answerOf(await send(tools, isBrief ? "low" : usualEffort))
      })
      if (options.needsWholeAnswer && !first.toolCalls.length && !callbacks.isAborted()) refuseCut(finishReason)
      const isTooLong = finishReason === "length" && text !== "" && !first.toolCalls.length
      if ((isTooLong || finishReason === "content_filter") && !reportedCut) {
        reportedCut = true
        callbacks.onAnomaly?.(
          isTooLong
            ? "The answer is longer than this model can write, and breaks off here. Ask for the rest."
            : "The model provider's content filter cut this answer off.",
        )
      }
      return { text, toolCalls: first.toolCalls, notes: first.notes }
    } finally {
      messages.length = length
    }
  }

  return { model: () => model, requestWithContinuations }
}

const answerOf = ({ content: text, toolCalls, notes, finishReason }: StreamResult) => ({
  text,
  toolCalls,
  notes,
  finishReason,
})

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
    messages: messages.map(({ ranAt, files, ...message }) => message),
    tools,
    ...(options.meta?.waitsUntil && { waitsUntil: options.meta.waitsUntil }),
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
