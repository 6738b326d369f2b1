import { freeName } from "../../../common/freeName.ts"
import type { WorkflowStep } from "../../../common/records/automation.ts"
import { isGivenFile } from "../../../common/workflows.ts"
import { useAppStore } from "../../state/store.ts"

type Steps = readonly WorkflowStep[]
type Files = readonly (string | undefined)[]

/** The files that the steps of all other workflows write: they may well work in the same folder. */
export const filesOfOthers = (workflowId: string): Files =>
  useAppStore
    .getState()
    .workflows.flatMap(({ id, steps }) => (id === workflowId ? [] : steps.map(({ outputFile }) => outputFile)))

/** The steps as they are, but those whose files got their names by themselves write files that nobody else writes. */
export function withFreeFiles(steps: Steps, taken: Files): Steps {
  const instructions = steps.flatMap(({ instructions, sharedInstructions, agents = [] }) => [
    instructions,
    sharedInstructions,
    ...agents.map((agent) => agent.instructions),
  ])
  const names = new Map<string, string>()
  for (const { outputFile = "" } of steps) {
    if (!isGivenFile(outputFile) || names.has(outputFile)) continue
    if (instructions.some((text) => text?.includes(outputFile))) continue
    names.set(outputFile, freeName(outputFile, [...taken, ...names.values()]))
  }
  return steps.map((step) => {
    const outputFile = names.get(step.outputFile ?? "")
    return outputFile ? { ...step, outputFile } : step
  })
}
