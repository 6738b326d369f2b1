import type { PermissionMode } from "../../../common/records/tools.ts"
import { useAppStore } from "../../state/store.ts"
import { permissionModeOf } from "../../tools/permissions.ts"

/** What cannot be undone asks in every mode but full access; other changes only where the user confirms each. */
function needsConfirmation(mode: PermissionMode, kind: "write" | "destructive"): boolean {
  if (mode === "bypass") return false
  return kind === "destructive" || mode === "review" || mode === "readonly"
}

export interface Question {
  readonly title: string
  readonly text: string
  readonly confirmLabel: string
}

/** Asks when the chat's mode wants it; true when the user agrees or need not be asked. */
export async function confirmAction(
  chatId: string,
  kind: "write" | "destructive",
  question: Question,
): Promise<boolean> {
  const mode = permissionModeOf(useAppStore.getState().chats[chatId])
  return !needsConfirmation(mode, kind) || askUser(chatId, question)
}

/** Asks in every mode. */
export const askUser = (chatId: string, question: Question): Promise<boolean> =>
  useAppStore.getState().requestBroadcastConfirm({ ...question, targets: [], chatId })
