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

const PATH = /[\p{L}\p{N}_./\\-]*[\p{L}\p{N}]/gu

/** The steps with files that nobody writes yet, and with instructions that speak of these. */
export function withFreeFiles(steps: Steps, taken: Files): Steps {
  const names = new Map<string, string>()
  for (const { outputFile } of steps) {
    if (outputFile && !names.has(outputFile)) names.set(outputFile, freeName(outputFile, [...taken, ...names.values()]))
  }
  const told = (text: string) => text.replace(PATH, (path) => names.get(path) ?? path)
  return steps.map(({ outputFile, instructions, sharedInstructions, agents, ...step }) => ({
    ...step,
    ...(outputFile && { outputFile: names.get(outputFile)! }),
    ...(instructions && { instructions: told(instructions) }),
    ...(sharedInstructions && { sharedInstructions: told(sharedInstructions) }),
    ...(agents && { agents: agents.map((agent) => ({ ...agent, instructions: told(agent.instructions) })) }),
  }))
}
