import { mapWithConcurrency } from "../common/mapWithConcurrency.ts"
import { argumentsOf, assistantMessage, BROKEN_ARGUMENTS } from "../common/models/toolRound.ts"
import type { CloudRunSegment, WorkflowHelper, WorkflowStep } from "../common/records/automation.ts"
import type { ToolCall } from "../common/records/models.ts"
import type { ToolStep } from "../common/records/tools.ts"
import {
  type AgentReport,
  agentTask,
  consolidateReports,
  DEFAULT_MERGE_MODEL,
  MERGE_SYSTEM_PROMPT,
  MERGE_TEMPERATURE,
  mergeTask,
  stepSystemPrompt,
  stepTask,
  WORKFLOW_SUBAGENT_DEFAULT_MODEL,
  type WorkflowTexts,
  workflowAgentSystemPrompt,
} from "../common/workflows.ts"
import { type CloudTools, cloudToolLabel, cloudToolSchemas } from "./cloudTools.ts"
import { complete } from "./completion.ts"
import type { Models } from "./models.ts"

const defaultRounds = 20
const agentsAtOnce = 3
const shownOutput = 4_000

const systemPrompt = stepSystemPrompt(
  "You run on a server: you can list, read and write the user's cloud documents, and there are no files, no shell, no web and no connected apps here.",
)

/** What a step works with, and how it tells what it does. */
export interface StepPlace {
  readonly models: Models
  readonly tools: CloudTools
  readonly signal: AbortSignal
  /** Asked before each request to a model. */
  limitRefusal(): string | null
  /** Called after each answer of a model and each tool call. Nobody may know what the answer has cost. */
  progress(segments: readonly CloudRunSegment[], credits: number | null, toolCalls: number): void
}

export class LimitReached extends Error {}

/** Carries out one step and answers its output. */
export async function runStep(step: WorkflowStep, texts: WorkflowTexts, place: StepPlace): Promise<string> {
  const work = new StepWork(step, place)
  if (step.type === "llm") return work.ask(step.model ?? "", step.effort, systemPrompt, stepTask(step, texts))
  const agents = step.agents ?? []
  if (agents.length === 0) return texts.previous || texts.input
  const reports = await mapWithConcurrency(agents, agentsAtOnce, (agent) => work.investigate(agent, texts))
  const digest = consolidateReports(step.title, reports)
  return step.synthesize ? work.merge(step.synthesizeModel || DEFAULT_MERGE_MODEL, texts.input, digest) : digest
}

class StepWork {
  readonly #step: WorkflowStep
  readonly #place: StepPlace
  readonly #rows: ToolStep[] = []

  constructor(step: WorkflowStep, place: StepPlace) {
    this.#step = step
    this.#place = place
  }

  /** The rounds of one model with its tools. */
  async ask(model: string, effort: string | undefined, system: string, task: string): Promise<string> {
    const messages: unknown[] = [
      { role: "system", content: system },
      { role: "user", content: task },
    ]
    const request = { model, messages, ...(effort && { reasoning_effort: effort }) }
    const offered = { tools: cloudToolSchemas, tool_choice: "auto" }
    for (let round = 0; round < (this.#step.maxRounds || defaultRounds); round++) {
      const { text, toolCalls } = await this.#complete({ ...request, ...offered })
      if (toolCalls.length === 0) return text
      messages.push(assistantMessage(text, toolCalls))
      for (const call of toolCalls) messages.push({ role: "tool", tool_call_id: call.id, content: this.#call(call) })
    }
    messages.push({ role: "user", content: "No more tool calls are possible. Give the finished result now." })
    return (await this.#complete({ ...request, tools: cloudToolSchemas, tool_choice: "none" })).text
  }

  async investigate(agent: WorkflowHelper, texts: WorkflowTexts): Promise<AgentReport> {
    const system = workflowAgentSystemPrompt(systemPrompt, agent, "the cloud document tools")
    const task = agentTask(agent, this.#step.sharedInstructions, texts)
    try {
      return {
        name: agent.name,
        findings: await this.ask(agent.model || WORKFLOW_SUBAGENT_DEFAULT_MODEL, agent.effort, system, task),
      }
    } catch (error) {
      if (this.#place.signal.aborted || error instanceof LimitReached) throw error
      return { name: agent.name, error: (error as Error).message }
    }
  }

  async merge(model: string, input: string, digest: string): Promise<string> {
    const messages = [
      { role: "system", content: MERGE_SYSTEM_PROMPT },
      { role: "user", content: mergeTask(input, digest) },
    ]
    return (await this.#complete({ model, messages, temperature: MERGE_TEMPERATURE })).text
  }

  async #complete(body: Record<string, unknown>) {
    const refusal = this.#place.limitRefusal()
    if (refusal) throw new LimitReached(refusal)
    const answer = await complete(this.#place.models, body, this.#place.signal)
    this.#place.progress(this.#segments(), answer.credits, 0)
    return answer
  }

  #call({ id, name, arguments: args }: ToolCall): string {
    const read = argumentsOf(args)
    const given = read ?? {}
    const output = read ? this.#place.tools.run(name, given) : BROKEN_ARGUMENTS
    const status = output.startsWith("ERROR:") ? "error" : "done"
    this.#rows.push({ id, name, label: cloudToolLabel(name, given), status, output: output.slice(0, shownOutput) })
    this.#place.progress(this.#segments(), 0, 1)
    return output
  }

  #segments(): CloudRunSegment[] {
    return this.#rows.length > 0 ? [{ kind: "tools", title: this.#step.title, steps: [...this.#rows] }] : []
  }
}
