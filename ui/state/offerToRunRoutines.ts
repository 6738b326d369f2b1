import { getBridge } from "../bridge.ts"
import { quietly } from "./quietly.ts"
import type { WorkspaceState } from "./workspaceState.ts"

/** The host holds due routines back until a page can run them: with all chats there, and somebody signed in. */
export function offerToRunRoutines(state: WorkspaceState, before: WorkspaceState): void {
  const canRun = canRunRoutines(state)
  if (canRun !== canRunRoutines(before)) void quietly(getBridge()?.routines?.ready?.(canRun))
}

const canRunRoutines = ({ auth, routinesLoaded, comingChatIds }: WorkspaceState): boolean =>
  auth.status === "signedIn" && routinesLoaded && comingChatIds.length === 0
