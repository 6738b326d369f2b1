import { isCliEngine } from "../../../common/cliEngines.ts"
import { isRecord, type JsonRecord, recordOf, textOf } from "../../../common/json.ts"
import type { Chat, ChatStats, MessageSegment } from "../../../common/records/chat.ts"
import type { CliEngineEvent, CliTurnRequest } from "../../../common/records/terminals.ts"
import type { ToolStep } from "../../../common/records/tools.ts"
import { getBridge } from "../../bridge.ts"
import { planFence } from "../../engine/fences/planFence.ts"
import { normalizeQuestions } from "../../engine/fences/questions.ts"
import type { Reply } from "../../engine/turn/reply.ts"
import { withStep, withStepFields } from "../../engine/turn/toolRows.ts"
import { CLI_ENGINES, cliModelContextWindow } from "../../models/engines.ts"
import { changeChat } from "../../state/changes.ts"
import { useAppStore } from "../../state/store.ts"
import type { Turn } from "../../state/turnDrivers.ts"
import { toolTrace } from "../../tools/labels.ts"

type EventOf<Type extends CliEngineEvent["type"]> = Extract<CliEngineEvent, { readonly type: Type }>

const MAX_NAME_CHARS = 60

/** Runs one stream of a command-line agent into the reply. Answers its failure; null when it ended well or was stopped. */
export function followStream(turn: Turn, reply: Reply, request: CliTurnRequest): Promise<string | null> {
  const { engine, chatId } = turn
  const cliStream = getBridge()?.cliStream
  if (!cliStream || !isCliEngine(engine)) {
    const name = isCliEngine(engine) ? CLI_ENGINES[engine].name : engine
    throw new Error(`The ${name} engine needs the desktop app.`)
  }
  const rows = createRows(reply, engine === "claude")
  const changeThis = (fields: (chat: Chat) => Partial<Chat>) =>
    useAppStore.setState((state) => changeChat(state, chatId, fields))

  function rememberSession(sessionId: string | null): void {
    // The first word of a copied session still has the name of the one that it was copied from.
    if (!sessionId || (request.forkSession && sessionId === request.sessionId)) return
    changeThis(() => ({
      claudeSessionId: sessionId,
      claudeSessionCwd: request.cwd,
      cliSessionBorrowed: undefined,
    }))
  }

  return new Promise((resolve) => {
    const handleCliStreamEvent = (event: CliEngineEvent) => {
      switch (event.type) {
        case "text":
        case "thinking":
          return reply.append(event.type, event.text)
        case "tool_begin":
          return rows.addToolStep(event)
        case "tool_end":
          return rows.updateToolStep(event)
        case "init":
          return rememberSession(event.sessionId)
        case "done":
          rememberSession(event.sessionId)
          changeThis((chat) => ({ claudeStats: statsAfter(event, chat) }))
          return resolve(null)
        case "error":
          return resolve(event.error || "It ended without a reason.")
      }
    }
    const cancel = cliStream(engine, request, handleCliStreamEvent)
    turn.setCancel(() => {
      cancel()
      resolve(null)
    })
  })
}

/** The agent's calls as rows of the reply. */
function createRows(reply: Reply, isClaude: boolean) {
  // Agents begin to count anew with each process, and a reply may hold the rows of several.
  const place = reply.segments().reduce((sum, one) => sum + (one.kind === "tools" ? one.steps.length : 0), 0)
  const rowOf = (id: string) => `${place}-${id}`
  /** Calls for which a card stands. */
  const cards = new Set<string>()
  const subAgents = new Set<string>()
  const idOf = ({ id, parentId }: { readonly id: string; readonly parentId?: string }) =>
    parentId && subAgents.has(parentId) ? `${rowOf(parentId)}:${id}` : rowOf(id)

  return {
    addToolStep(event: EventOf<"tool_begin">): void {
      const { id, name, input, parentId } = event
      const asked = isClaude && name === "AskUserQuestion" ? normalizeQuestions(input) : []
      if (asked.length > 0) {
        cards.add(id)
        reply.addSegment({ kind: "question", questions: asked })
        return
      }
      const plan = isClaude && name === "ExitPlanMode" ? textOf(recordOf(input).plan).trim() : ""
      if (plan) {
        cards.add(id)
        reply.append("text", planFence(plan))
        return
      }
      const isSubAgent = isClaude && !parentId && (name === "Agent" || name === "Task")
      if (isSubAgent) subAgents.add(id)
      const row = isSubAgent
        ? { name: "sub_agent", label: subAgentLabel(isRecord(input) ? input : {}), owner: rowOf(id) }
        : { name, ...toolTrace(name, input) }
      const step: ToolStep = { id: idOf(event), status: "running", ...row }
      reply.changeSegments(
        (segments) => (parentId && withStepOf(segments, rowOf(parentId), step)) || withStep(segments, [], step),
      )
    },

    updateToolStep(event: EventOf<"tool_end">): void {
      if (cards.has(event.id)) return
      const fields = { status: event.ok ? "done" : "error", output: event.result } as const
      reply.changeSegments((segments) => withStepFields(segments, idOf(event), fields))
    },
  }
}

/** A sub-agent works on while the answer is written, so its calls join its row, wherever that stands by now. */
function withStepOf(segments: readonly MessageSegment[], ownerId: string, step: ToolStep) {
  const at = segments.findIndex((one) => one.kind === "tools" && one.steps.some(({ id }) => id === ownerId))
  const segment = segments[at]
  return segment?.kind === "tools" ? segments.with(at, { ...segment, steps: [...segment.steps, step] }) : null
}

function subAgentLabel({ description, subagent_type }: JsonRecord): string {
  const about = textOf(description) || textOf(subagent_type) || "agent"
  return `Sub-agent · ${about.slice(0, MAX_NAME_CHARS)}`
}

function statsAfter(event: EventOf<"done">, { claudeStats, claudeModel, engine }: Chat): ChatStats | undefined {
  const { usage, contextTokens, contextWindow, costUsd = 0 } = event
  if (!usage) return claudeStats
  const known = claudeStats?.contextWindow || (engine ? cliModelContextWindow(engine, claudeModel) : 0)
  const spentUsd = claudeStats?.totalCostUsd ?? 0
  return {
    contextTokens,
    contextWindow: contextWindow || known,
    lastInputTokens: usage.input,
    lastOutputTokens: usage.output,
    lastCacheReadTokens: usage.cacheRead,
    lastCacheCreateTokens: usage.cacheCreate,
    // The agent's figure holds the earlier turns of its session. A lower one means that it has begun to count anew.
    totalCostUsd: costUsd < spentUsd ? spentUsd + costUsd : costUsd,
    turns: (claudeStats?.turns ?? 0) + 1,
  }
}
