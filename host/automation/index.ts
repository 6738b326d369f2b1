/**
 * What works for the user by itself: routines, which send a prompt into a chat on time (routines/), the user's workflows,
 * and playbooks, the procedures that are attached to chats (playbooks/).
 */
import type { Host } from "../host.ts"
import { sharedHostOf } from "../instances/sharedHost.ts"
import { createPlaybooks } from "./playbooks/playbooks.ts"
import { createRoutines } from "./routines/routines.ts"
import { createWorkflowStore } from "./workflowStore.ts"

export function register(host: Host): void {
  const shared = sharedHostOf(host)
  const routines = createRoutines(shared)
  shared.handleOffer("routines.ready", routines.ready)
  shared.handle("routines.list", routines.list)
  shared.handle("routines.save", routines.save)
  shared.handle("routines.delete", routines.remove)
  shared.handle("routines.runs", routines.runs)
  shared.handle("routines.record", routines.recordRun)
  shared.handleFrom("routines.fire", routines.fire)
  shared.handle("routines.finish", routines.finish)
  shared.handle("routines.setEnabled", routines.setEnabled)
  shared.onLead(routines.start)

  const workflows = createWorkflowStore(shared)
  host.handle("workflows.list", workflows.list)
  host.handle("workflows.save", workflows.save)
  host.handle("workflows.delete", workflows.remove)

  const playbooks = createPlaybooks(host)
  host.handle("listPlaybooks", playbooks.list)
  host.handle("readPlaybook", playbooks.read)
  host.handle("playbookAssets", playbooks.assets)
  host.handle("stagePlaybookAssets", playbooks.stageAssets)
  host.handle("createPlaybook", playbooks.create)
  host.handle("stageFiles", playbooks.stagePicked)
}
