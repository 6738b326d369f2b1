import { nanoid } from "nanoid"
import type { Workflow } from "../../../common/records/automation.ts"

const newId = () => `wf_${nanoid(8)}`

export const newWorkflow = (now = Date.now()): Workflow => ({
  id: newId(),
  name: "New workflow",
  description: "",
  steps: [],
  createdAt: now,
})

export const copyOfWorkflow = (workflow: Workflow, now = Date.now()): Workflow => ({
  ...workflow,
  id: newId(),
  name: `${workflow.name} copy`,
  builtin: false,
  createdAt: now,
})
