import { nanoid } from "nanoid"
import type { ModelMessage } from "../../../common/records/models.ts"
import { stopSteps } from "../../state/stopSteps.ts"
import { useAppStore } from "../../state/store.ts"

/** An agent that another one has started. It keeps its conversation between messages, and lives only in the page. */
export interface SubAgent {
  readonly id: string
  readonly name: string
  /** The chat that has started it. */
  readonly chatId: string | undefined
  /** As the orchestrating agent knows it; `slug` is what requests call it. */
  readonly modelId: string
  readonly slug: string
  /** It may have machines of its own. */
  readonly desktop: boolean
  readonly startedAt: number
  readonly cancel: Set<() => void>
  state: "running" | "idle" | "failed" | "stopped"
  lastActivityAt: number
  turns: number
  toolCalls: number
  /** Rows that it has had in transcripts. */
  steps: number
  trace: { readonly tool: string; readonly at: number }[]
  report: string
  error: string
  /** Without the system message; begins with the brief. */
  history: ModelMessage[]
  vms: string[]
}

const SUBAGENT_RECENT_TOOLS = 12
const MAX_TRACE = 3 * SUBAGENT_RECENT_TOOLS

/** All sub-agents of all chats. */
export const subAgentRegistry = new Map<string, SubAgent>()

export function createSubAgent(
  fields: Pick<SubAgent, "name" | "chatId" | "modelId" | "slug" | "desktop">,
  brief: string,
): SubAgent {
  const now = Date.now()
  const agent: SubAgent = {
    ...fields,
    id: `sa_${nanoid(4)}`,
    startedAt: now,
    cancel: new Set(),
    state: "running",
    lastActivityAt: now,
    turns: 0,
    toolCalls: 0,
    steps: 0,
    trace: [],
    report: "",
    error: "",
    history: [{ role: "user", content: brief }],
    vms: [],
  }
  subAgentRegistry.set(agent.id, agent)
  return agent
}

export function noteToolStart(agent: SubAgent, tool: string): void {
  agent.toolCalls++
  agent.lastActivityAt = Date.now()
  agent.trace.push({ tool, at: agent.lastActivityAt })
  if (agent.trace.length > MAX_TRACE) agent.trace = agent.trace.slice(-SUBAGENT_RECENT_TOOLS)
}

/** Ends its running requests, and its steps on a desktop. Whatever else it is doing ends at the next look at its state. */
export function cancelRequests(agent: SubAgent): void {
  stopSteps(agent.id)
  for (const cancel of agent.cancel) {
    try {
      cancel()
    } catch {
      // That request has ended by itself.
    }
  }
  agent.cancel.clear()
}

/** Those of the chats that a chat was forked from, and then its own. No other chat's work is told of. */
export function subAgentsOf(chatId: string | undefined): readonly SubAgent[] {
  const { chats } = useAppStore.getState()
  const line = [chatId]
  for (let id = chats[chatId ?? ""]?.parentChatId; id && !line.includes(id); id = chats[id]?.parentChatId) line.push(id)
  const agents = [...subAgentRegistry.values()]
  return line.toReversed().flatMap((id) => agents.filter((agent) => agent.chatId === id))
}

/** By id, by name, or by name in another letter case. Models reuse names: one means the last agent. */
export function findSubAgent(wanted: string, chatId: string | undefined): SubAgent | undefined {
  const name = wanted.trim()
  const agents = subAgentsOf(chatId).toReversed()
  return (
    subAgentRegistry.get(name) ??
    agents.find((agent) => agent.name === name) ??
    agents.find((agent) => agent.name.toLowerCase() === name.toLowerCase())
  )
}

export function subAgentRoster(chatId: string | undefined): string {
  const agents = subAgentsOf(chatId).map(({ id, name, state }) => `${id} ("${name}", ${state})`)
  return agents.length ? `Yours: ${agents.join(", ")}.` : 'You have none running — start one with action "spawn".'
}

/** What the orchestrating agent reads of one of its own. */
export function agentSnapshot(agent: SubAgent, isDetailed: boolean): Readonly<Record<string, unknown>> {
  return {
    id: agent.id,
    name: agent.name,
    state: agent.state,
    model: agent.modelId,
    has_desktop: agent.desktop,
    running_for_s: secondsSince(agent.startedAt),
    idle_for_s: secondsSince(agent.lastActivityAt),
    turns: agent.turns,
    tool_calls: agent.toolCalls,
    ...(agent.vms.length > 0 && { machines: agent.vms }),
    ...(agent.error && { error: agent.error }),
    ...(isDetailed
      ? { recent_tools: agent.trace.slice(-SUBAGENT_RECENT_TOOLS).map(({ tool }) => tool), report: shownReport(agent) }
      : { last_tool: agent.trace.at(-1)?.tool ?? "", report_chars: agent.report.length }),
  }
}

function shownReport({ report, state }: SubAgent): string {
  return report || (state === "running" ? "(still working — no report yet)" : "(no report)")
}

export function secondsSince(time: number): number {
  return Math.max(0, Math.floor((Date.now() - time) / 1000))
}
