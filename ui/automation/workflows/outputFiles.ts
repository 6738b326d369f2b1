import type { WorkflowStep } from "../../../common/records/automation.ts"
import { useAppStore } from "../../state/store.ts"
import { freeName } from "./freeName.ts"

type Steps = readonly WorkflowStep[]
type Files = readonly (string | undefined)[]

/** The files that the steps of all other workflows write: they may well work in the same folder. */
export const filesOfOthers = (workflowId: string): Files =>
  useAppStore
    .getState()
    .workflows.flatMap(({ id, steps }) => (id === workflowId ? [] : steps.map(({ outputFile }) => outputFile)))

/** The names of files in a text. Not all scripts put blanks around them, and one name may be the end of another. */
function mentionsOf(files: readonly string[]): RegExp {
  const longestFirst = files.toSorted((one, other) => other.length - one.length)
  const names = longestFirst.map((file) => file.replace(/[.*+?^${}()|[\]\\]/g, "\\$&"))
  // Behind "./" it is the same file, behind any other folder another one.
  const start = String.raw`(?<![\w\\.-])(?<!(?<!(?:^|[^\w.])\.)/)`
  return new RegExp(String.raw`${start}(?:${names.join("|")})(?![\w-]|\.\w)`, "g")
}

/** The steps with files that nobody writes yet, and with instructions that speak of these. */
export function withFreeFiles(steps: Steps, taken: Files): Steps {
  const names = new Map<string, string>()
  for (const { outputFile } of steps) {
    if (outputFile && !names.has(outputFile)) names.set(outputFile, freeName(outputFile, [...taken, ...names.values()]))
  }
  const mentions = mentionsOf([...names.keys()])
  const told = (text: string) => (names.size > 0 ? text.replace(mentions, (file) => names.get(file)!) : text)
  return steps.map(({ outputFile, instructions, sharedInstructions, agents, ...step }) => ({
    ...step,
    ...(outputFile && { outputFile: names.get(outputFile)! }),
    ...(instructions && { instructions: told(instructions) }),
    ...(sharedInstructions && { sharedInstructions: told(sharedInstructions) }),
    ...(agents && { agents: agents.map((agent) => ({ ...agent, instructions: told(agent.instructions) })) }),
  }))
}
