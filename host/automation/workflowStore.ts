import { attempt } from "../../common/failure.ts"
import { isRecord } from "../../common/json.ts"
import type { Workflow } from "../../common/records/automation.ts"
import type { Host } from "../host.ts"
import { forgetOutputs } from "../tools/workflowOutputs.ts"
import { createRecordFolder } from "./recordFolder.ts"

/** The user's workflows, stored as the page sends them. */
export function createWorkflowStore(host: Host) {
  const folder = createRecordFolder<Workflow>(() => host.dataFile("workflows"), 120, isWhole)
  return {
    list: folder.readAll,
    save(workflow: Workflow) {
      if (!workflow?.id) return { ok: false as const, error: "workflow is missing an id" }
      return attempt(() => {
        folder.writeOne(workflow)
        host.push("workflows.onChanged")
        return {}
      })
    },
    remove: (id: string) =>
      attempt(() => {
        folder.remove(id)
        forgetOutputs(host, id)
        host.push("workflows.onChanged")
        return {}
      }).ok,
  }
}

const isWhole = ({ name, description, steps }: Readonly<Record<string, unknown>>): boolean =>
  [name, description ?? ""].every((text) => typeof text === "string") && Array.isArray(steps) && steps.every(isRecord)
