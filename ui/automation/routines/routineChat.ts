import { nanoid } from "nanoid"
import { isSame } from "../../../common/isSame.ts"
import type { Routine } from "../../../common/records/automation.ts"
import type { Chat } from "../../../common/records/chat.ts"
import type { PermissionMode } from "../../../common/records/tools.ts"
import { getBridge } from "../../bridge.ts"
import { changeChat } from "../../state/changes.ts"
import { emptyProject, isWorkspace, WORKSPACE } from "../../state/placement.ts"
import { quietly } from "../../state/quietly.ts"
import { useAppStore } from "../../state/store.ts"
import type { WorkspaceState } from "../../state/workspaceState.ts"
import { isFreer, rightsOf } from "../assistant/ownRights.ts"

type RoutineChat = { readonly chatId: string; readonly isNew: boolean } | { readonly error: string }

/** The chat that a routine keeps going. One of the user's own that it has worked in stays with the user. */
export function liveChatOf({ chats }: Pick<WorkspaceState, "chats">, { target, liveChatId = "" }: Routine) {
  const chat = target?.kind === "rolling" ? chats[liveChatId] : undefined
  return chat?.routineSetup && chat
}

/** How freely the next run works: as the routine and its chat say, and in a chat of the user's own as that chat says. */
export function runModeOf(routine: Routine): PermissionMode {
  const { target, permissionMode = "auto", engine } = routine
  const state = useAppStore.getState()
  if (target?.kind === "chat") return rightsOf(state.chats[target.chatId])
  const live = liveChatOf(state, routine)
  const mode = live ? modeNow(live, permissionMode) : permissionMode
  return rightsOf({ permissionMode: mode, engine: engine === "pmr" ? undefined : engine })
}

/** The chat of the run, made when the routine has none. */
export async function resolveRoutineChat(routine: Routine): Promise<RoutineChat> {
  const { target, liveChatId } = routine
  const { chats, streaming } = useAppStore.getState()
  if (target?.kind === "chat") {
    const chat = chats[target.chatId]
    if (!chat) return { error: "The chat this routine drives has been deleted." }
    if (chat.routineId !== routine.id) {
      // Its first message would name it, which begins like that of every routine.
      const isNameless = chat.messages.length === 0 && !chat.titleSetByUser
      const name: Partial<Chat> = isNameless ? { title: routine.name, titleSetByUser: true } : {}
      useAppStore.setState((state) => changeChat(state, chat.id, { routineId: routine.id, ...name }))
    }
    return { chatId: chat.id, isNew: false }
  }
  const live = liveChatOf({ chats }, routine)
  if (live) {
    // What the user is doing there goes on as it is; the run is skipped then.
    if (!streaming[live.id]) {
      useAppStore.setState((state) => changeChat(state, live.id, (chat) => setupNow(state, chat, routine)))
    }
    return { chatId: live.id, isNew: false }
  }
  if (liveChatId && chats[liveChatId]?.routineId === routine.id) {
    useAppStore.setState((state) => changeChat(state, liveChatId, { routineId: undefined }))
  }
  const title = target?.kind === "rolling" ? routine.name : `${routine.name} · run ${routine.runCount ?? 1}`
  const { id, projectId } = createRoutineChat(routine, title, routine)
  // It had no project, or that is gone. The later runs stay where this one is.
  if (projectId !== routine.projectId) await changeRoutine(routine.id, (stored) => ({ ...stored, projectId }))
  return { chatId: id, isNew: true }
}

/** Out of the archive, where nobody would look for what a run does. */
export function bringBack(chatId: string): void {
  const { chats, projects, setChatArchived } = useAppStore.getState()
  const chat = chats[chatId]
  if (!chat?.archived) return
  if (!projects.some(({ id }) => id === chat.projectId)) {
    // It would go to the project that is open, and work in its folder.
    const there = projects.find((project) => isWorkspace(project) && !project.path)
    const home = there ?? emptyProject(nanoid(8), WORKSPACE)
    useAppStore.setState((state) => ({
      ...changeChat(state, chatId, { projectId: home.id }),
      projects: there ? state.projects : [...state.projects, home],
    }))
  }
  setChatArchived(chatId, false)
}

/** What was changed in the routine since its last run counts in its chat too. All else is as the user has it there. */
function setupNow({ projects }: Pick<WorkspaceState, "projects">, chat: Chat, routine: Routine): Partial<Chat> {
  const { model, effort, folder, projectId, permissionMode = "auto", memoryVaultIds } = routine
  const before = chat.routineSetup
  const chosen = { model, effort, folder, projectId, memoryVaultIds }
  const isChanged = (setting: keyof typeof chosen) => !isSame(chosen[setting], before?.[setting])
  const mode = modeNow(chat, permissionMode)
  return {
    ...(model && isChanged("model") ? { model } : {}),
    ...(isChanged("effort") ? { effort } : {}),
    ...(isChanged("folder") || isChanged("projectId")
      ? // The chat stays in its project.
        {
          folder:
            folder || (projectId !== chat.projectId && projects.find(({ id }) => id === projectId)?.path) || undefined,
        }
      : {}),
    ...(isChanged("memoryVaultIds") ? { memoryVaultIds } : {}),
    permissionMode: mode,
    routineSetup: { ...chosen, permissionMode: mode === permissionMode ? mode : before?.permissionMode },
  }
}

/** How freely a run works in the chat that the routine keeps going: no freer than the user has set it there. */
export function modeNow({ permissionMode: own = "auto", routineSetup }: Chat, chosen: PermissionMode): PermissionMode {
  return own !== routineSetup?.permissionMode && isFreer(chosen, own) ? own : chosen
}

/** Leaves a full chat to the user. Answers the chat of the next run; "" when that run makes its own. */
export async function replaceRoutineChat(routine: Routine, chatId: string): Promise<string> {
  useAppStore.setState((state) => changeChat(state, chatId, { routineId: undefined }))
  const full = useAppStore.getState().chats[chatId]
  if (!full) return ""
  if (routine.target?.kind !== "chat") {
    // What the user has forbidden it in this chat, it may not do in the next one either.
    await changeRoutine(routine.id, (stored) => {
      const permissionMode = modeNow(full, stored.permissionMode ?? "auto")
      return permissionMode === (stored.permissionMode ?? "auto") ? stored : { ...stored, permissionMode }
    })
    return ""
  }
  const { id } = createRoutineChat(routine, routine.name, full)
  await changeRoutine(routine.id, (stored) =>
    // The user may have picked another chat during the run.
    stored.target?.kind === "chat" && stored.target.chatId === chatId
      ? { ...stored, target: { ...stored.target, chatId: id } }
      : stored,
  )
  return id
}

type Setup = Partial<
  Pick<Chat, "projectId" | "model" | "folder" | "effort" | "memoryVaultIds" | "permissionMode" | "activeConnectors">
> &
  Pick<Routine, "engine">

function createRoutineChat(routine: Routine, title: string, setup: Setup): Chat {
  const { projectId, model, folder, engine, effort, memoryVaultIds, activeConnectors, permissionMode = "auto" } = setup
  // The folder of whichever project is open is nobody's choice. An id that no project has makes one without a folder.
  const home = projectId || (folder ? null : routine.id)
  const options = { title, ...(model ? { model } : {}), inBackground: true }
  const chatId = useAppStore.getState().createChat(home, options)
  useAppStore.setState((state) =>
    changeChat(state, chatId, (chat) => ({
      ...(folder ? { folder } : {}),
      ...(memoryVaultIds ? { memoryVaultIds } : {}),
      ...(activeConnectors ? { activeConnectors } : {}),
      engine: engine === "pmr" ? undefined : engine,
      effort,
      permissionMode,
      routineSetup: { permissionMode, memoryVaultIds, model, effort, folder, projectId: chat.projectId },
      routineId: routine.id,
      titleSetByUser: true,
    })),
  )
  return useAppStore.getState().chats[chatId]!
}

/** Changes the routine as it is stored now, with what the user has saved since the run began. */
async function changeRoutine(id: string, change: (stored: Routine) => Routine): Promise<void> {
  const host = getBridge()?.routines
  const stored = (await quietly(host?.list?.()))?.find((routine) => routine.id === id)
  if (stored) await quietly(host?.save?.(change(stored)))
}
