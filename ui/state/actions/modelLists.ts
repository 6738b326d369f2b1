import type { ProviderGroupEntry } from "../../../common/records/credentials.ts"
import type { StandIns } from "../../../common/records/localServer.ts"
import { callServer } from "../../account/callServer.ts"
import { getBridge } from "../../bridge.ts"
import { parseByoModelId } from "../../models/modelRows.ts"
import { ownKeyModels } from "../../models/ownKeyModels.ts"
import { changedChat } from "../changes.ts"
import { DEFAULT_MODEL_ID } from "../defaultModel.ts"
import { quietly } from "../quietly.ts"
import type { Slice } from "../slice.ts"
import type { WorkspaceState } from "../workspaceState.ts"

/** Which models can answer: those on the user's own keys, and those of the account's server. */
export interface ModelListActions {
  /** Asks the server too, because the one on this computer takes its models from those keys. */
  refreshByoModels: () => Promise<void>
  refreshServerModels: () => Promise<void>
}

export const modelListActions: Slice<ModelListActions> = (set, get) => {
  async function listOwnModels(): Promise<void> {
    const answer = await quietly(getBridge()?.envKeys?.providers?.())
    if (!answer?.ok) return
    set((state) => withProviderGroups(state, answer.groups))
    const rows = await ownKeyModels(answer.groups)
    // A slow provider may answer after its key has gone, or after another one has come.
    if (JSON.stringify(get().providerGroups) === JSON.stringify(answer.groups)) set({ byoModels: rows })
  }

  let asked = 0
  return {
    async refreshByoModels() {
      await Promise.all([listOwnModels(), get().refreshServerModels()])
    },

    async refreshServerModels() {
      const turn = ++asked
      const offers = await quietly(callServer<{ models?: boolean; stand_ins?: StandIns | null }>("serverCapabilities"))
      if (!offers || (turn !== asked && get().serverHasModels !== null)) return
      set({ serverHasModels: offers.models !== false, standIns: offers.stand_ins ?? null })
    },
  }
}

/** Chats on a key that has just gone fall back. One that this computer never had may be another computer's. */
function withProviderGroups(
  state: WorkspaceState,
  providerGroups: readonly ProviderGroupEntry[],
): Partial<WorkspaceState> {
  const gone = state.providerGroups.filter(({ id }) => !providerGroups.some((group) => group.id === id))
  if (gone.length === 0) return { providerGroups }
  const isOrphan = ({ model }: { model: string }) => gone.some(({ id }) => id === parseByoModelId(model)?.group)
  const fallback = { model: DEFAULT_MODEL_ID }
  const moved = Object.values(state.chats)
    .filter(isOrphan)
    .map((chat) => [chat.id, changedChat(chat, fallback)] as const)
  return {
    providerGroups,
    chats: { ...state.chats, ...Object.fromEntries(moved) },
    ...(isOrphan(state.lastChatConfig) && { lastChatConfig: { ...state.lastChatConfig, ...fallback } }),
  }
}
