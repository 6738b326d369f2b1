import { messageOf, withoutStop } from "../../../common/failure.ts"
import type { HostResult } from "../../../common/records/account.ts"
import type { PlaybookDraft, Workflow } from "../../../common/records/automation.ts"
import { workflowRunTagOf } from "../../../common/workflows.ts"
import { callServer, hasServerApi, isDemoMode } from "../../account/callServer.ts"
import { getBridge } from "../../bridge.ts"
import { activeOf } from "../activeOf.ts"
import { withBuiltinPlaybooks } from "../builtinSkills.ts"
import { answered, quietly } from "../quietly.ts"
import type { Slice } from "../slice.ts"
import { automationKey } from "../unsaved/unsaved.ts"
import { listAutomations, workflowSchedules } from "../workflowSchedules.ts"

export interface WorkflowActions {
  loadWorkflows: () => Promise<void>
  /** The workflow stays in the list when it could not be stored, so that the user can save again. */
  saveWorkflow: (workflow: Workflow) => Promise<HostResult>
  /** The workflow stays when its automations could not be deleted: no screen would list them any more. */
  deleteWorkflow: (workflowId: string) => Promise<HostResult>
  /** Deletes the stored copy, so that a built-in workflow of the same id shows again. */
  resetWorkflow: (workflowId: string) => Promise<void>
  refreshWorkflowSchedules: () => Promise<void>
  loadPlaybooks: () => Promise<void>
  /** `files`: those that were copied into it. */
  createPlaybook: (playbook: PlaybookDraft) => Promise<HostResult<{ id: string; files: readonly string[] }>>
}

/** What is being saved, or could not be. The disk has an older copy then, or none. */
const unstoredIds = new Set<string>()

export const workflowActions: Slice<WorkflowActions> = (set, get) => ({
  async loadWorkflows() {
    try {
      const stored = (await getBridge()?.workflows?.list?.()) ?? []
      const own = stored.filter((workflow) => !workflow.builtin && !workflow.id.startsWith("builtin."))
      set(({ workflows, unsaved }) => {
        const unstored = workflows.filter(({ id }) => unstoredIds.has(id))
        // What is being written stays within reach when another window has deleted it.
        const edited = Object.entries(unsaved).flatMap(([key, { from }]) =>
          key.startsWith("workflow:") ? [from as Workflow] : [],
        )
        const all = [...unstored, ...own, ...workflows.filter(isSample), ...edited]
        const known = all.filter(({ id }, index) => all.findIndex((one) => one.id === id) === index)
        return { workflows: sortedByName(known), workflowsLoaded: true }
      })
    } catch {
      set({ workflowsLoaded: true })
    }
  },

  async saveWorkflow(workflow) {
    const isKnown = get().workflows.some(({ id }) => id === workflow.id)
    const now = Date.now()
    const stamped = { ...workflow, createdAt: workflow.createdAt ?? now, updatedAt: now }
    set((state) => {
      const { workflows, activeWorkflowId, unsaved, account } = state
      const shown = activeOf(workflows, activeWorkflowId, state, "workflow")
      const isEdited = shown && (`workflow:${shown.id}` in unsaved || automationKey(account, shown.id) in unsaved)
      return {
        workflows: sortedByName([...workflows.filter(({ id }) => id !== workflow.id), stamped]),
        // What somebody is writing stays under their hands, whoever makes another one meanwhile.
        activeWorkflowId: isEdited ? shown.id : workflow.id,
      }
    })
    unstoredIds.add(workflow.id)
    const answer = await answered(getBridge()?.workflows?.save?.(stamped))
    if (answer?.ok === false) {
      const error = answer.error || "the server did not accept it"
      const text = `“${workflow.name}” could not be saved — ${withoutStop(error)}. It is still open here, so try Save again.`
      get().pushToast({ kind: "warn", text, ttl: 8_000 })
      return { ok: false, error }
    }
    unstoredIds.delete(workflow.id)
    if (!workflow.builtin) {
      get().logEvent("workflow_created", `${isKnown ? "Updated" : "Created"} workflow "${workflow.name}"`)
    }
    return { ok: true }
  },

  async deleteWorkflow(workflowId) {
    try {
      const automations = hasServerApi() && get().account ? await listAutomations() : []
      const ofWorkflow = automations.filter((automation) => workflowRunTagOf(automation) === workflowId)
      await Promise.all(ofWorkflow.map(({ id }) => callServer("deleteRoutine", id)))
    } catch (failure) {
      const error = `The workflow was kept, because its schedule could not be deleted: ${messageOf(failure)}`
      get().pushToast({ kind: "warn", text: error, ttl: 8_000 })
      return { ok: false, error }
    }
    unstoredIds.delete(workflowId)
    await quietly(getBridge()?.workflows?.delete?.(workflowId))
    get().discardUnsaved(`workflow:${workflowId}`)
    get().discardUnsaved(automationKey(get().account, workflowId))
    set(({ workflows, activeWorkflowId }) => ({
      workflows: workflows.filter(({ id }) => id !== workflowId),
      activeWorkflowId: activeWorkflowId === workflowId ? "" : activeWorkflowId,
    }))
    await get().refreshWorkflowSchedules()
    return { ok: true }
  },

  async resetWorkflow(workflowId) {
    unstoredIds.delete(workflowId)
    await quietly(getBridge()?.workflows?.delete?.(workflowId))
    await get().loadWorkflows()
    set({ activeWorkflowId: workflowId })
  },

  async refreshWorkflowSchedules() {
    if (!hasServerApi() || !get().account) return
    const automations = await quietly(listAutomations())
    if (automations) set({ workflowSchedules: await workflowSchedules(automations) })
  },

  async loadPlaybooks() {
    const found = (await quietly(getBridge()?.listPlaybooks?.())) ?? []
    set({ playbooks: withBuiltinPlaybooks(found) })
  },

  async createPlaybook(playbook) {
    const create = getBridge()?.createPlaybook
    if (!create) return { ok: false, error: "Saving playbooks needs the desktop app." }
    const made = await answered(create(playbook))
    if (!made?.ok) return { ok: false, error: made?.error || "Could not save the playbook." }
    await get().loadPlaybooks()
    return { ok: true, id: made.id, files: made.files }
  },
})

const isSample = ({ id }: Workflow): boolean => isDemoMode() && id.startsWith("demo.")

/** The samples of the demo stay in front. */
function sortedByName(workflows: readonly Workflow[]): readonly Workflow[] {
  const own = workflows.filter((workflow) => !isSample(workflow))
  return [...workflows.filter(isSample), ...own.toSorted((a, b) => a.name.localeCompare(b.name))]
}
