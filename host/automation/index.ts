/**
 * What works for the user by itself: routines, which send a prompt into a chat on time (routines/), the user's workflows,
 * and playbooks, the procedures that are attached to chats (playbooks/).
 */
import type { Host } from "../host.ts"
import { createPlaybooks } from "./playbooks/playbooks.ts"
import { createRoutines } from "./routines/routines.ts"
import { createWorkflowStore } from "./workflowStore.ts"

export function register(host: Host): void {
  const routines = createRoutines(host)
  host.handleFrom("routines.ready", routines.ready)
  host.handle("routines.list", routines.list)
  host.handle("routines.save", routines.save)
  host.handle("routines.delete", routines.remove)
  host.handle("routines.runs", routines.runs)
  host.handle("routines.record", routines.recordRun)
  host.handle("routines.fire", routines.fire)
  host.handle("routines.finish", routines.finish)
  host.handle("routines.setEnabled", routines.setEnabled)
  host.onReady(routines.start)
  host.onQuit(routines.disposeRoutines)

  const workflows = createWorkflowStore(host)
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
