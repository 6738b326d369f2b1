import { nanoid } from "nanoid"
import { isSameName } from "../../../common/findNamed.ts"
import { isRecord, type JsonRecord, listOf, recordOf } from "../../../common/json.ts"
import type { WorkflowHelper, WorkflowStep } from "../../../common/records/automation.ts"
import { inOneLine } from "../../../common/tools/visibleText.ts"
import { isGivenFile, isOfficeFile, stepInstructions } from "../../../common/workflows.ts"
import { useAppStore } from "../../state/store.ts"
import { modelNamed, quoted, textIn, textsIn } from "../assistant/assistantTool.ts"
import { ASSISTANT_DEFAULT_MODEL } from "./workflowToolSchemas.ts"

const STEP_ROUNDS = 8

type Models = readonly (string | undefined)[]

/** What tells steps and helpers apart. */
interface Described {
  readonly name: string
  readonly text: string
}

const namedStep = (step: unknown): Described => ({
  name: textIn(recordOf(step), "title"),
  text: textIn(recordOf(step), "instructions"),
})
const savedStep = (step: WorkflowStep): Described => ({ name: step.title, text: stepInstructions(step).trim() })
const namedHelper = (helper: JsonRecord): Described => ({
  name: textIn(helper, "name"),
  text: textIn(helper, "instructions"),
})

/**
 * What each given thing was before, and so keeps what the call doesn't name: the one with its name, else with its text,
 * else the one at its place, where as many stand between the same neighbours as before.
 */
function formersOf<Item>(
  given: readonly Described[],
  saved: readonly Described[],
  before: readonly Item[],
): readonly (Item | undefined)[] {
  const hasName = (a: Described, b: Described) => a.name !== "" && isSameName(a.name, b.name)
  const hasText = (a: Described, b: Described) => a.text !== "" && a.text === b.text
  const found = new Map<number, number>()
  const isFree = (place: number) => ![...found.values()].includes(place)
  // New steps are all called "Step" in the builder.
  const hasBoth = (a: Described, b: Described) => hasName(a, b) && hasText(a, b)
  for (const fits of [hasBoth, hasName, hasText])
    given.forEach((wanted, index) => {
      if (found.has(index)) return
      const place = saved.findIndex((one, at) => isFree(at) && fits(wanted, one))
      if (place >= 0) found.set(index, place)
    })

  const neighbours = [...found, [given.length, saved.length] as const].toSorted(([a], [b]) => a - b)
  let [index, place] = [0, 0]
  for (const [nextIndex, nextPlace] of neighbours) {
    if (nextIndex - index === nextPlace - place)
      for (; index < nextIndex; index++, place++) if (isFree(place)) found.set(index, place)
    index = nextIndex + 1
    place = nextPlace + 1
  }
  return given.map((_, at) => before[found.get(at) ?? -1])
}

export function buildSteps(given: readonly unknown[], before: readonly WorkflowStep[]): readonly WorkflowStep[] {
  const formers = formerSteps(given, before)
  const models = before.flatMap(({ model, agents = [] }) => [model, ...agents.map((agent) => agent.model)])
  return given.map((step, index) => buildStep(recordOf(step), index, formers[index], models))
}

/** What goes with the steps that a change leaves out, or passes to another one at their place; "" for nothing. */
export function stepsGivenUp(given: readonly unknown[], before: readonly WorkflowStep[]): string {
  if (given.length === 0) return ""
  const formers = formerSteps(given, before)
  const gone = before
    .filter((step) => !formers.includes(step))
    .map((step) => [quoted([step.title]), ownThings(step).join(" and ")].filter(Boolean).join(" with its "))
  const passed = given.map(recordOf).flatMap((step, at) => {
    const former = formers[at]
    const title = textIn(step, "title")
    if (!former || !title || isSameName(title, former.title) || !hasOtherTask(step, former)) return []
    const hasOwnFile = textIn(step, "output_file") || textsIn(step, "clear").includes("output_file")
    const things = ownThings(hasOwnFile ? { ...former, outputFile: undefined } : former)
    return things.length > 0
      ? `${quoted([title])} now has the ${things.join(" and ")} of ${quoted([former.title])}.`
      : []
  })
  return [...(gone.length > 0 ? [`Gone: ${gone.join(", ")}.`] : []), ...passed].join(" ")
}

/** What the user may miss of a step: what was set for it by hand, and its file. */
const ownThings = ({ requiresApproval, docPermissions, outputFile = "" }: WorkflowStep): readonly string[] =>
  [
    requiresApproval ? "approval" : "",
    docPermissions?.confine ? "limit to some documents" : "",
    isGivenFile(outputFile) ? "" : inOneLine(outputFile),
  ].filter(Boolean)

function hasOtherTask(step: JsonRecord, former: WorkflowStep): boolean {
  const told = [step, ...listOf(step.agents).map(recordOf)].map((one) => textIn(one, "instructions")).filter(Boolean)
  const before = [stepInstructions(former), ...(former.agents ?? []).map(({ instructions }) => instructions)]
  return told.length > 0 && !before.some((text) => told.includes(text.trim()))
}

/** Nothing when every output that the steps name by its variable is still given out by one of them. */
export function outputsDropped(steps: readonly WorkflowStep[], before: readonly WorkflowStep[]): string | undefined {
  const text = JSON.stringify(steps).replaceAll(/\s+\}\}/g, "}}")
  const missing = before
    .flatMap(({ outputVar }) => outputVar ?? [])
    .filter((name) => text.includes(`var.${name}}}`) && !steps.some(({ outputVar }) => outputVar === name))
  if (missing.length === 0) return undefined
  return `No step has the output_var ${quoted(missing)} any more, so what names it gets nothing: give it to the step that is meant.`
}

const formerSteps = (given: readonly unknown[], before: readonly WorkflowStep[]) =>
  formersOf(given.map(namedStep), before.map(savedStep), before)

/** `models` are those that the workflow has already. */
function buildStep(step: JsonRecord, index: number, former: WorkflowStep | undefined, models: Models): WorkflowStep {
  const title = textIn(step, "title") || former?.title || `Step ${index + 1}`
  const instructions = textIn(step, "instructions")
  const isTeam =
    step.type === "subagent" ||
    listOf(step.agents).length > 0 ||
    (!step.type && !instructions && former?.type === "subagent")
  const type = isTeam ? "subagent" : "llm"
  // An empty text is as left out: some models fill in all fields.
  const [outputVar, outputFile] = [textIn(step, "output_var"), textIn(step, "output_file")]
  if (isOfficeFile(outputFile)) {
    // Left out, the step would keep the file that it has.
    const without = former?.outputFile ? `pass clear: ["output_file"] in its place` : "leave output_file out"
    throw new Error(
      `A step's output is text, which no program opens as ${outputFile}. Name a .md file, or ${without} and have the instructions name the tool that writes it, such as write_docx.`,
    )
  }
  const cleared = textsIn(step, "clear")
  const common = {
    id: `${isTeam ? "sub" : "llm"}_${nanoid(5)}`,
    ...(former ? keptFields(former, type) : { maxRounds: STEP_ROUNDS }),
    title,
    type,
    ...((outputVar || cleared.includes("output_var")) && { outputVar: outputVar || undefined }),
    ...((outputFile || cleared.includes("output_file")) && { outputFile: outputFile || undefined }),
  } as const
  if (!isTeam) {
    return {
      ...common,
      model: modelOf(step, models, former?.model),
      instructions: instructions || (former ? stepInstructions(former) : ""),
    }
  }
  const sharedInstructions = textIn(step, "shared_instructions")
  const helpers = former?.agents ?? []
  const agents = listOf(step.agents).filter(isRecord)
  const formers = formersOf(
    agents.map(namedHelper),
    helpers.map(({ name, instructions }) => ({ name, text: instructions.trim() })),
    helpers,
  )
  return {
    ...common,
    agents: agents.length > 0 ? agents.map((agent, at) => buildHelper(agent, at, formers[at], models)) : helpers,
    ...(sharedInstructions && { sharedInstructions }),
  }
}

const buildHelper = (
  given: JsonRecord,
  index: number,
  former: WorkflowHelper | undefined,
  models: Models,
): WorkflowHelper => ({
  id: `sa_${nanoid(5)}`,
  ...former,
  name: textIn(given, "name") || former?.name || `Agent ${index + 1}`,
  model: modelOf(given, models, former?.model),
  instructions: textIn(given, "instructions") || former?.instructions || "",
})

/** Left out, or sent back as it was listed, it stays what it was. */
function modelOf(given: JsonRecord, models: Models, former = ASSISTANT_DEFAULT_MODEL): string {
  const reference = textIn(given, "model")
  if (!reference || models.includes(reference)) return reference || former
  return modelNamed(reference, useAppStore.getState(), { there: [former, ...models] })
}

/** All of them, or those that a step of another type has too. */
function keptFields(former: WorkflowStep, type: WorkflowStep["type"]): Partial<WorkflowStep> {
  if (former.type === type) return former
  const { maxRounds, outputVar, outputFile, requiresApproval, docPermissions } = former
  return { maxRounds, outputVar, outputFile, requiresApproval, docPermissions }
}
