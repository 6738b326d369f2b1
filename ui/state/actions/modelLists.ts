import { parseByoModelId } from "../../../common/models/byoModelId.ts"
import type { WorkflowStep } from "../../../common/records/automation.ts"
import { modelsOfStep, withModels } from "../../../common/workflowSteps.ts"
import { DEFAULT_MERGE_MODEL, WORKFLOW_SUBAGENT_DEFAULT_MODEL } from "../../../common/workflows.ts"
import { callServer } from "../../account/callServer.ts"
import { serverOffersOf } from "../../account/serverOffers.ts"
import { getBridge } from "../../bridge.ts"
import { ownKeyModels } from "../../models/ownKeyModels.ts"
import { changedChat } from "../changes.ts"
import { DEFAULT_MODEL_ID } from "../defaultModel.ts"
import { quietly } from "../quietly.ts"
import type { Slice } from "../slice.ts"
import type { WorkspaceState } from "../workspaceState.ts"

/** Which models can answer: those on the user's own keys, and those of the account's server; and what else it offers. */
export interface ModelListActions {
  /** Asks the server too, because the one on this computer takes its models from those keys. */
  refreshByoModels: () => Promise<void>
  refreshServerOffers: () => Promise<void>
}

export const modelListActions: Slice<ModelListActions> = (set, get) => {
  async function listOwnModels(): Promise<void> {
    const answer = await quietly(getBridge()?.envKeys?.providers?.())
    if (!answer?.ok) return
    // A key that this computer never had may be another computer's, so only one that has just gone counts.
    const gone = get().providerGroups.filter(({ id }) => !answer.groups.some((group) => group.id === id))
    const isOrphan: IsOrphan = (model) => gone.some(({ id }) => id === parseByoModelId(model)?.group)
    set((state) => ({ providerGroups: answer.groups, ...(gone.length > 0 && withoutOrphanChats(state, isOrphan)) }))
    if (gone.length > 0) await Promise.all([moveOrphanRoutines(isOrphan), moveOrphanSteps(isOrphan)])
    const rows = await ownKeyModels(answer.groups)
    // A slow provider may answer after its key has gone, or after another one has come.
    if (JSON.stringify(get().providerGroups) === JSON.stringify(answer.groups)) set({ byoModels: rows })
  }

  async function moveOrphanRoutines(isOrphan: IsOrphan): Promise<void> {
    const host = getBridge()?.routines
    const orphans = (await quietly(host?.list?.()))?.filter(({ model }) => isOrphan(model)) ?? []
    for (const routine of orphans) await quietly(host?.save?.({ ...routine, model: DEFAULT_MODEL_ID }))
    if (orphans.length > 0) await get().loadRoutines()
  }

  async function moveOrphanSteps(isOrphan: IsOrphan): Promise<void> {
    const orphans = get().workflows.filter(({ steps }) => steps.flatMap(modelsOfStep).some(isOrphan))
    for (const workflow of orphans) {
      const steps = workflow.steps.map((step) => withoutOrphanModels(step, isOrphan))
      await quietly(getBridge()?.workflows?.save?.({ ...workflow, steps, updatedAt: Date.now() }))
    }
    if (orphans.length > 0) await get().loadWorkflows()
  }

  let asked = 0
  return {
    async refreshByoModels() {
      await Promise.all([listOwnModels(), get().refreshServerOffers()])
    },

    async refreshServerOffers() {
      const turn = ++asked
      const offers = await quietly(callServer("serverCapabilities"))
      if (!offers || (turn !== asked && get().serverHasModels !== null)) return
      set({
        serverHasModels: offers.models !== false,
        standIns: offers.stand_ins ?? null,
        serverOffers: serverOffersOf(offers),
      })
    },
  }
}

/** Whether the model ran on a key that has been removed. */
type IsOrphan = (model: string | undefined) => boolean

function withoutOrphanChats({ chats, lastChatConfig }: WorkspaceState, isOrphan: IsOrphan): Partial<WorkspaceState> {
  const fallback = { model: DEFAULT_MODEL_ID }
  const moved = Object.values(chats)
    .filter(({ model }) => isOrphan(model))
    .map((chat) => [chat.id, changedChat(chat, fallback)] as const)
  return {
    chats: { ...chats, ...Object.fromEntries(moved) },
    ...(isOrphan(lastChatConfig.model) && { lastChatConfig: { ...lastChatConfig, ...fallback } }),
  }
}

/** They get the models of a new step and a new helper: the default of chats is Auto, and nothing routes a step. */
const withoutOrphanModels = (step: WorkflowStep, isOrphan: IsOrphan): WorkflowStep =>
  withModels(step, (model, role) => {
    if (!isOrphan(model)) return model
    return role === "helper" ? WORKFLOW_SUBAGENT_DEFAULT_MODEL : DEFAULT_MERGE_MODEL
  })
