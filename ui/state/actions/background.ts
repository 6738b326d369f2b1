import { hasServerApi } from "../../account/callServer.ts"
import type { Slice } from "../slice.ts"
import { startWorkspace } from "../start/startWorkspace.ts"
import { syncChats } from "../sync/run.ts"

export interface BackgroundActions {
  /** Brings the saved workspace to life. Settles when all of it is there and the sign-in state is known; never fails. */
  initBackend: () => Promise<void>
  /** Never fails. */
  syncMyChats: () => Promise<void>
}

export const backgroundActions: Slice<BackgroundActions> = (set, get) => ({
  initBackend: () => startWorkspace(set, get),

  async syncMyChats() {
    const { settings, auth, comingChatIds } = get()
    // A chat that is not here yet would be taken for deleted.
    if (comingChatIds.length > 0) return
    if (!hasServerApi() || !settings.syncChats || auth.status !== "signedIn") return
    await syncChats(set, get)
  },
})
