import type { WorkflowStep } from "./records/automation.ts"

/** Which runs carry out each field of a step: those on this computer, those on the server, or both. */
const stepFields = {
  id: "both",
  type: "both",
  title: "both",
  maxRounds: "both",
  outputVar: "both",
  // The server has no working folder.
  outputFile: "here",
  model: "both",
  effort: "both",
  instructions: "both",
  systemPrompt: "both",
  mission: "both",
  agents: "both",
  sharedInstructions: "both",
  synthesize: "both",
  synthesizeModel: "both",
  // Whoever runs a workflow by hand is there, and can stop it.
  requiresApproval: "server",
  docPermissions: "both",
} as const satisfies Readonly<Record<keyof WorkflowStep, "both" | "here" | "server">>

type FieldsOf<Run extends "here" | "server"> = {
  [Field in keyof WorkflowStep]-?: (typeof stepFields)[Field] extends "both" | Run ? Field : never
}[keyof WorkflowStep]

/** A step as a run on this computer knows it. */
export type LocalStep = Pick<WorkflowStep, FieldsOf<"here">>
/** A step as a run on the server knows it. */
export type ServerStep = Pick<WorkflowStep, FieldsOf<"server">>

type ModelRole = "step" | "helper" | "summary"

/** The step with each of its models changed. */
export function withModels(step: WorkflowStep, change: (model: string, role: ModelRole) => string): WorkflowStep {
  const { model, agents, synthesizeModel } = step
  return {
    ...step,
    ...(model !== undefined && { model: change(model, "step") }),
    ...(agents && { agents: agents.map((agent) => ({ ...agent, model: change(agent.model, "helper") })) }),
    ...(synthesizeModel !== undefined && { synthesizeModel: change(synthesizeModel, "summary") }),
  }
}

export function modelsOfStep(step: WorkflowStep): string[] {
  const models: string[] = []
  withModels(step, (model) => {
    models.push(model)
    return model
  })
  return models
}
