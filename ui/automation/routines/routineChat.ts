import type { Routine } from "../../../common/records/automation.ts"
import { changeChat } from "../../state/changes.ts"
import { useAppStore } from "../../state/store.ts"

type RoutineChat = { readonly chatId: string; readonly isNew: boolean } | { readonly error: string }

/** The chat of the run, made when the routine has none. */
export function resolveRoutineChat(routine: Routine): RoutineChat {
  const { target, liveChatId } = routine
  const { chats } = useAppStore.getState()
  if (target?.kind === "chat") {
    const chat = chats[target.chatId]
    if (!chat) return { error: "The chat this routine drives has been deleted." }
    if (chat.routineId !== routine.id) {
      useAppStore.setState((state) => changeChat(state, chat.id, { routineId: routine.id }))
    }
    return { chatId: chat.id, isNew: false }
  }
  if (target?.kind === "rolling" && liveChatId && chats[liveChatId]) return { chatId: liveChatId, isNew: false }
  return { chatId: createRoutineChat(routine), isNew: true }
}

/** Made out of the user's sight: what they have open stays open. */
function createRoutineChat(routine: Routine): string {
  const { name, target, projectId, model, folder, engine, effort, memoryVaultIds, permissionMode = "auto" } = routine
  const title = target?.kind === "rolling" ? name : `${name} · run ${routine.runCount ?? 1}`
  const { createChat, ui, activeChatId, activeProjectId } = useAppStore.getState()
  const chatId = createChat(projectId ?? null, { title, ...(model ? { model } : {}) })
  useAppStore.setState((state) => ({
    ...(activeChatId ? { ui, activeChatId, activeProjectId } : {}),
    ...changeChat(state, chatId, {
      ...(folder ? { folder } : {}),
      ...(memoryVaultIds ? { memoryVaultIds } : {}),
      engine: engine === "pmr" ? undefined : engine,
      effort,
      permissionMode,
      routineId: routine.id,
      titleSetByUser: true,
    }),
  }))
  return chatId
}
