import { nanoid } from "nanoid"
import { isRecord, type JsonRecord, listOf, textOf } from "../../../common/json.ts"
import { workingModel } from "../../../common/models/ownModels.ts"
import type { ToolResult } from "../../../common/records/tools.ts"
import { toolError, toolOk } from "../../../common/tools/result.ts"
import { getBridge } from "../../bridge.ts"
import { hasDesktopBridge } from "../../computer/desktopTarget.ts"
import { buildDesktopToolSchemas } from "../../computer/desktopToolSchemas.ts"
import { runDesktopTool } from "../../computer/desktopTools.ts"
import { featuredModels } from "../../models/featuredModels.ts"
import { slugNamed } from "../../models/modelRows.ts"
import { servedSlug } from "../../models/standIns.ts"
import { useAppStore } from "../../state/store.ts"
import { savedSignInNames } from "../../tools/savedSignInNames.ts"
import type { PageTool } from "../tools/pageTool.ts"
import { gateWithoutCards } from "../turn/chatReads.ts"
import type { EngineRun } from "../turn/engineRun.ts"
import { cancelWithTurn, runSubAgent, type SubAgentContext } from "./runSubAgent.ts"
import {
  agentSnapshot,
  cancelRequests,
  createSubAgent,
  findSubAgent,
  type SubAgent,
  secondsSince,
  subAgentRegistry,
  subAgentRoster,
  subAgentsOf,
} from "./subAgent.ts"
import { subAgentsSchema } from "./subAgentsSchema.ts"

const SUBAGENT_DEFAULT_MODEL = workingModel.id
const MAX_SUBAGENT_TASKS = 6
const SUBAGENT_TEXT_LIMIT = 8000
const NAME_LENGTH = 60

/** Agents that the model starts, asks and stops. */
export const subAgents: PageTool = {
  schemas: [subAgentsSchema],
  run: async (_name, args, { run, hearing }) => runSubAgentsTool(args, await subAgentContext(run, hearing)),
}

async function subAgentContext(run: EngineRun, hearing: boolean): Promise<SubAgentContext> {
  const { folder, meta, memoryOn, callbacks, isAborted, turn } = run
  const desktop = getBridge()?.desktop
  return {
    folder,
    meta,
    memoryOn,
    callbacks,
    isAborted,
    onStop: turn.onStop,
    gateTool: gateWithoutCards(turn, folder),
    desktop: hasDesktopBridge(desktop)
      ? {
          schemas: buildDesktopToolSchemas(await savedSignInNames()),
          run: (name, args, caller) => runDesktopTool(name, args, desktop, { hearing, caller }),
        }
      : undefined,
  }
}

export async function runSubAgentsTool(args: JsonRecord, context: SubAgentContext): Promise<ToolResult> {
  const action = textOf(args.action).trim() || "list"
  const { chatId } = context.meta
  if (action === "list") return list(chatId)
  if (action === "spawn") return spawn(args, context)
  if (action !== "check" && action !== "say" && action !== "stop") {
    return toolError(`Unknown action "${action}". Use spawn, list, check, say or stop.`)
  }
  const id = textOf(args.id)
  const agent = findSubAgent(id, chatId)
  if (!agent) return toolError(`There is no sub-agent "${id}". ${subAgentRoster(chatId)}`)
  if (action === "check") return toolOk({ agent: agentSnapshot(agent, true) })
  return action === "say" ? say(agent, textOf(args.message).trim(), context) : stop(agent, context)
}

function list(chatId: string | undefined): ToolResult {
  const agents = subAgentsOf(chatId).map((agent) => agentSnapshot(agent, false))
  return toolOk({ agents, ...(!agents.length && { note: 'No sub-agents yet. action "spawn" starts one.' }) })
}

async function say(agent: SubAgent, message: string, context: SubAgentContext): Promise<ToolResult> {
  if (!message) return toolError("say needs a message — what do you want to ask or tell the sub-agent?")
  if (message.length > SUBAGENT_TEXT_LIMIT) return toolError(`That message is ${message.length} chars (max 8000).`)
  if (agent.state === "running") {
    return toolError(
      `"${agent.name}" is still working on the last thing (${secondsSince(agent.lastActivityAt)}s since its last tool call). Use action "check" to see where it is, and say again once it is idle.`,
    )
  }
  agent.history.push({ role: "user", content: message })
  cancelWithTurn([agent], context)
  await runSubAgent(agent, context)
  return toolOk({ agent: agentSnapshot(agent, true) })
}

async function stop(agent: SubAgent, { desktop }: SubAgentContext): Promise<ToolResult> {
  agent.state = "stopped"
  cancelRequests(agent)
  const stopped: string[] = []
  for (const id of desktop ? agent.vms : []) {
    const answer = await desktop?.run("agent_desktops", { action: "stop", id }).catch(() => null)
    if (answer?.ok) stopped.push(id)
  }
  const left = agent.vms.filter((id) => !stopped.includes(id))
  subAgentRegistry.delete(agent.id)
  return toolOk({
    stopped: agent.id,
    name: agent.name,
    machines_stopped: stopped,
    // With the agent goes the only record of its machines.
    ...(left.length > 0 && { machines_still_running: left }),
    report: agent.report || "(no report)",
  })
}

interface Task {
  readonly name: string
  readonly instructions: string
  readonly model: string
  readonly desktop: boolean
}

async function spawn(args: JsonRecord, context: SubAgentContext): Promise<ToolResult> {
  const tasks = readTasks(args.tasks)
  const shared = textOf(args.shared_context).trim()
  const refusal = refusalOf(tasks, shared, context)
  if (refusal) return toolError(refusal)

  const batch = tasks.map((task, index) => start(task, index, shared, context))
  const agents = batch.map(({ agent }) => agent)
  cancelWithTurn(agents, context)
  if (args.wait === false) {
    return toolOk({
      started: agents.map((agent) => agentSnapshot(agent, false)),
      note: 'Running in the background. Carry on with your own work and use action "check" (or "list") to see how they are getting on; "say" to ask one something once it is idle. They stop working when your turn ends, so collect what you need before your final answer.',
    })
  }
  await Promise.all(batch.map(({ run }) => run))
  return toolOk({
    agents: agents.map(({ id, name, state, error, report }) => ({ id, name, state, ...(error && { error }), report })),
    note: 'These agents are still here: ask one a follow-up with action "say", or stop it with action "stop" when you are done — an idle agent holding a machine holds real memory.',
  })
}

function readTasks(value: unknown): readonly Task[] {
  return listOf(value)
    .filter(isRecord)
    .map(({ name, instructions, model, desktop }) => ({
      name: textOf(name).trim(),
      instructions: textOf(instructions),
      model: textOf(model).trim(),
      desktop: desktop === true,
    }))
    .filter(({ instructions }) => instructions.trim())
}

function refusalOf(tasks: readonly Task[], shared: string, { desktop }: SubAgentContext): string | undefined {
  if (!tasks.length) {
    return "spawn needs tasks: [{name, instructions}] — at least one task with non-empty instructions."
  }
  if (tasks.length > MAX_SUBAGENT_TASKS) {
    return `Too many tasks (${tasks.length}). Max 6 at a time — start a batch, then start another when they are done.`
  }
  const long = tasks.find(({ instructions }) => instructions.length > SUBAGENT_TEXT_LIMIT)
  if (long) {
    return `Task "${long.name.slice(0, 40) || "?"}" is ${long.instructions.length} chars (max 8000) — split it, or move text common to the batch into shared_context.`
  }
  if (shared.length > SUBAGENT_TEXT_LIMIT) return `shared_context is ${shared.length} chars (max 8000).`
  if (!desktop && tasks.some((task) => task.desktop)) {
    return "This build has no desktop tools, so a sub-agent cannot be given a machine. Drop `desktop` from the task and it will run with the ordinary toolset."
  }
  return undefined
}

/** The run settles when the agent has answered its brief, or has failed to. */
function start(task: Task, index: number, shared: string, context: SubAgentContext) {
  const { note, ...model } = resolveAgentModel(task.model || SUBAGENT_DEFAULT_MODEL)
  const brief = `${shared && `## Shared context\n${shared}\n\n`}## Your task\n${task.instructions}`
  const name = task.name.slice(0, NAME_LENGTH) || `agent-${index + 1}`
  const agent = createSubAgent({ name, chatId: context.meta.chatId, ...model, desktop: task.desktop }, brief)
  const row = {
    id: `sa_${nanoid(6)}`,
    name: "sub_agent",
    arguments: JSON.stringify({ name, model: agent.modelId, desktop: agent.desktop }),
  }
  context.callbacks.onToolBegin({ ...row, owner: agent.id })
  const run = runSubAgent(agent, context, note).then(() => {
    const hasFailed = agent.state === "failed"
    context.callbacks.onToolEnd(row, hasFailed ? `ERROR: ${agent.error}` : agent.report || "done", !hasFailed)
  })
  return { agent, run }
}

function resolveAgentModel(wanted: string): {
  readonly modelId: string
  readonly slug: string
  readonly note?: string
} {
  const served = servedSlug(wanted, useAppStore.getState())
  if (served !== wanted) return { modelId: served, slug: served }
  const slug = slugNamed(wanted, featuredModels)
  if (slug) return { modelId: wanted, slug }
  return {
    modelId: SUBAGENT_DEFAULT_MODEL,
    slug: slugNamed(SUBAGENT_DEFAULT_MODEL, featuredModels) ?? SUBAGENT_DEFAULT_MODEL,
    note: `(requested model "${wanted}" is not in the catalog — ran on ${SUBAGENT_DEFAULT_MODEL})`,
  }
}
