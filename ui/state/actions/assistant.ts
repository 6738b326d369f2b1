import type { BroadcastConfirm } from "../../../common/records/workspace.ts"
import type { Slice } from "../slice.ts"

/** The docked Assistant. */
export interface AssistantActions {
  ensureAssistantChat: () => string
  toggleAssistant: (open?: boolean) => void
  toggleAssistantFullscreen: (on?: boolean) => void
  /** Asks the user before a prompt goes to several panels. */
  requestBroadcastConfirm: (request: Omit<BroadcastConfirm, "token">) => Promise<boolean>
  resolveBroadcast: (token: string, send: boolean) => void
}

export const assistantActions: Slice<AssistantActions> = () => ({}) as AssistantActions
