import { attempt } from "../../common/failure.ts"
import type { Workflow } from "../../common/records/automation.ts"
import type { Host } from "../host.ts"
import { createRecordFolder } from "./recordFolder.ts"

/** The user's workflows, stored as the page sends them. */
export function createWorkflowStore(host: Host) {
  const folder = createRecordFolder<Workflow>(() => host.dataFile("workflows"), 120)
  return {
    list: () => folder.list().filter(({ steps }) => Array.isArray(steps)),
    save(workflow: Workflow) {
      if (!workflow?.id) return { ok: false as const, error: "workflow is missing an id" }
      return attempt(() => {
        folder.write(workflow)
        return {}
      })
    },
    remove: (id: string) =>
      attempt(() => {
        folder.remove(id)
        return {}
      }).ok,
  }
}
