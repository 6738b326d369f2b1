import { countOf } from "./countOf.ts"
import { timeForModel } from "./dateForModel.ts"
import { smallModel, workingModel } from "./models/ownModels.ts"
import type { WorkflowHelper, WorkflowStep } from "./records/automation.ts"

/** What the steps of a workflow are told, whether they run on this computer or on the server. */
export const stepSystemPrompt = (abilities: string, now: Date, timeZone?: string): string =>
  [
    "You work inside Pelmora, a desktop AI workspace for professionals, as one step of an automated workflow.",
    "It often runs unattended: nobody is there to answer questions, so make reasonable assumptions and produce complete, self-contained work.",
    abilities,
    timeForModel(now, timeZone),
    "Ground every claim in real data. Return the finished result as your final message, with no preamble.",
  ].join(" ")

export const LOCAL_STEP_ABILITIES =
  "You can read and write files in the working folder, fetch web pages by their address and read PDFs and other documents. There is no web search here."

/** `tools`: what there is to investigate with. */
export const workflowAgentSystemPrompt = (stepPrompt: string, agent: WorkflowHelper, tools: string): string =>
  [
    stepPrompt,
    [
      `You are "${agent.name}", a delegated investigation sub-agent in an agent workflow. You see neither the parent conversation nor your sibling sub-agents, only your task.`,
      `Investigate with ${tools}.`,
      "Report your findings as your final message in clear, specific Markdown, and cite exact file paths, line ranges, addresses or query results.",
      "Do not write files: the workflow joins all findings into one document. Say so plainly when you find nothing relevant.",
    ].join(" "),
  ].join("\n\n")

/** The step's instructions; older workflows kept them in two fields. */
export function stepInstructions({ instructions, systemPrompt, mission }: WorkflowStep): string {
  if (instructions?.trim()) return instructions
  return [systemPrompt, mission].filter((text) => text?.trim()).join("\n\n")
}

/** Whether a step's output file has its name from the builder or the assistant, and not from the user. */
export const isGivenFile = (outputFile: string): boolean =>
  /^(?:_research\/digest(?:-\d+)?|_wf\/.+)\.md$/.test(outputFile)

/** A step's output is text: no program opens it as one of these. */
export const isOfficeFile = (outputFile: string): boolean => /\.(?:docx?|od[pst]|pdf|pptx?|xlsx?)$/i.test(outputFile)

export interface WorkflowTexts {
  /** Of the whole run. */
  readonly input: string
  /** What the step before gave; the input for the first one. */
  readonly previous: string
  readonly variables: Readonly<Record<string, string>>
}

/** Puts in what names in double braces stand for. A name that means nothing stays as it is. */
export function fillWorkflowTemplate(text: string, { input, previous, variables }: WorkflowTexts): string {
  // A step's output may have any name: "übersicht", "draft-letter".
  return text.replace(/\{\{\s*([^{}\n]+?)\s*\}\}/g, (placeholder, name: string) => {
    const key = name.toLowerCase()
    if (key === "input" || key === "prompt") return input
    if (key === "prev" || key === "previous" || key === "text") return previous
    return key.startsWith("var.") ? variableNamed(variables, name.slice(4).trim()) : placeholder
  })
}

function variableNamed(variables: Readonly<Record<string, string>>, name: string): string {
  if (Object.hasOwn(variables, name)) return variables[name]!
  const form = (one: string) => one.trim().normalize().toLowerCase()
  const similar = Object.keys(variables).find((known) => form(known) === form(name))
  return similar === undefined ? "" : variables[similar]!
}

/** The user message of a step that one model carries out. */
export const stepTask = (step: WorkflowStep, texts: WorkflowTexts): string =>
  fillWorkflowTemplate(stepInstructions(step), texts).trim() || texts.previous || texts.input

/** The user message of one sub-agent of a team. */
export function agentTask(agent: WorkflowHelper, sharedInstructions: string | undefined, texts: WorkflowTexts): string {
  const { input, previous } = texts
  const filled = (instructions = "") => fillWorkflowTemplate(instructions, texts).trim()
  const namesPrevious = [agent.instructions, sharedInstructions].some(
    (instructions = "") =>
      fillWorkflowTemplate(instructions, { ...texts, previous: "" }).trim() !== filled(instructions),
  )
  const sections = [
    ["Your investigation task", filled(agent.instructions) || "(no specific instructions)"],
    ["Shared context for all sub-agents", filled(sharedInstructions)],
    ["Overall workflow input", input.trim()],
    ["Output of the previous block", !namesPrevious && previous.trim() && previous !== input && previous],
  ] as const
  return sections.flatMap(([heading, text]) => (text ? [`## ${heading}\n${text}`] : [])).join("\n\n")
}

export type AgentReport = { readonly name: string } & ({ readonly findings: string } | { readonly error: string })

/** The reports of a team in one document. Fails when nobody in it has got anywhere. */
export function consolidateReports(title: string, reports: readonly AgentReport[]): string {
  const errors = reports.flatMap((report) => ("error" in report ? report.error : []))
  if (errors.length > 0 && errors.length === reports.length) throw new Error(errors[0])
  const count = `_Consolidated from ${countOf(reports.length, "sub-agent")}._`
  const sections = reports.map((report) => {
    const text = "error" in report ? `_(sub-agent failed: ${report.error})_` : report.findings.trim()
    return `## ${report.name}\n\n${text}`
  })
  return `# ${title || "Sub-agent investigation"}\n${count}\n\n${sections.join("\n\n---\n\n")}`
}

/** Of one team. */
export const AGENTS_AT_ONCE = 3
export const WORKFLOW_SUBAGENT_DEFAULT_MODEL = smallModel.id
export const DEFAULT_MERGE_MODEL = workingModel.id
export const MERGE_TEMPERATURE = 0.2

export const MERGE_SYSTEM_PROMPT =
  "You merge several sub-agent investigation reports into ONE coherent markdown digest. Deduplicate overlapping findings, preserve every specific detail (file paths, line ranges, URLs, quotes), and organize logically. Do not add information that is not in the reports."

export const mergeTask = (input: string, digest: string): string =>
  `Original task input:\n${input}\n\nSub-agent reports to merge:\n\n${digest}`

/** What a team has found stands without a summary too. */
export const withoutSummary = (digest: string, reason: string): string =>
  `_(The findings are not merged into one summary: ${reason})_\n\n${digest}`

// ---- the tags that tie an automation to its workflow ----

export const workflowTag = (id: string): string => `[wf:${id}]`
export const workflowRunTag = (id: string): string => `[wfrun:${id}]`

interface Automation {
  readonly instruction: string
}

/** The workflow that an automation runs on a schedule. */
export function workflowTagOf({ instruction }: Automation): string | undefined {
  return /\[wf:([^\]]+)\]/.exec(instruction ?? "")?.[1]
}

/** The workflow that an automation belongs to, on demand or on a schedule. */
export function workflowRunTagOf(automation: Automation): string | undefined {
  return /\[wfrun:([^\]]+)\]/.exec(automation.instruction ?? "")?.[1] ?? workflowTagOf(automation)
}
