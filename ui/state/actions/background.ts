import type { Slice } from "../slice.ts"

export interface BackgroundActions {
  /** Brings the saved workspace to life. Settles when the sign-in state is known; never fails. */
  initBackend: () => Promise<void>
  /** Never fails. */
  syncMyChats: () => Promise<void>
}

export const backgroundActions: Slice<BackgroundActions> = () => ({}) as BackgroundActions
