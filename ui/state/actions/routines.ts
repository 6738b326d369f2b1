import { nanoid } from "nanoid"
import { withoutStop } from "../../../common/failure.ts"
import type { HostResult } from "../../../common/records/account.ts"
import type { Routine } from "../../../common/records/automation.ts"
import type { Chat } from "../../../common/records/chat.ts"
import { getBridge } from "../../bridge.ts"
import { changeChat } from "../changes.ts"
import { existingFolder } from "../folders.ts"
import { missingInRoutine } from "../missingInRoutine.ts"
import { answered, quietly, wait } from "../quietly.ts"
import type { Slice } from "../slice.ts"

export interface RoutineActions {
  loadRoutines: () => Promise<void>
  setRoutineEnabled: (routineId: string, enabled: boolean) => Promise<void>
  /** Settles when the run has begun in its chat, or was refused. */
  runRoutineNow: (routineId: string) => Promise<HostResult>
  /** Answers the routine as the host stored it. */
  saveRoutine: (routine: Routine) => Promise<Routine | null>
  deleteRoutine: (routineId: string) => Promise<void>
  scheduleChat: (chatId: string) => Promise<Routine | null>
}

export const routineActions: Slice<RoutineActions> = (set, get) => ({
  async loadRoutines() {
    const stored = (await quietly(getBridge()?.routines?.list?.())) ?? []
    set(({ unsaved }) => {
      // What is being written stays within reach when another window has deleted it.
      const edited = Object.entries(unsaved).flatMap(([key, { from }]) =>
        key.startsWith("routine:") ? [from as Routine] : [],
      )
      const lost = edited.filter(({ id }) => !stored.some((routine) => routine.id === id))
      const routines = lost.length > 0 ? [...stored, ...lost].toSorted((a, b) => a.name.localeCompare(b.name)) : stored
      return { routines, routinesLoaded: true }
    })
  },

  async setRoutineEnabled(routineId, enabled) {
    await quietly(getBridge()?.routines?.setEnabled?.(routineId, enabled))
    await get().loadRoutines()
  },

  async runRoutineNow(routineId) {
    const routine = get().routines.find(({ id }) => id === routineId)
    const missing = routine && missingInRoutine(routine)
    if (missing) return { ok: false, error: missing }
    const fired = await answered(getBridge()?.routines?.fire?.(routineId))
    const refusal = fired?.ok ? await refusalOfRun(routineId, fired.runId) : fired?.error || "It could not be started."
    await get().loadRoutines()
    return refusal ? { ok: false, error: refusal } : { ok: true }
  },

  async saveRoutine(routine) {
    const saved = await answered(saveWithFolder(routine, get().routines))
    if (!saved?.ok) {
      const error = saved?.error || "the app could not write it to disk"
      get().pushToast({
        kind: "warn",
        text: `“${routine.name}” could not be saved — ${withoutStop(error)}.`,
        ttl: 8_000,
      })
      return null
    }
    await get().loadRoutines()
    get().logEvent("routine_created", `Saved routine "${routine.name}"`)
    return saved.routine
  },

  async deleteRoutine(routineId) {
    const routine = get().routines.find(({ id }) => id === routineId)
    await quietly(getBridge()?.routines?.delete?.(routineId))
    get().discardUnsaved(`routine:${routineId}`)
    const chatId = routine?.liveChatId || (routine?.target?.kind === "chat" ? routine.target.chatId : undefined)
    if (routine?.running) {
      const { chats, streaming, stopStreaming } = get()
      for (const chat of Object.values(chats))
        if (chat.routineId === routineId && streaming[chat.id]) stopStreaming(chat.id)
    }
    if (chatId) set((state) => changeChat(state, chatId, { routineId: undefined }))
    await get().loadRoutines()
  },

  async scheduleChat(chatId) {
    const chat = get().chats[chatId]
    if (!chat) return null
    const saved = await get().saveRoutine(routineForChat(chat, `rt_${nanoid(8)}`, Date.now()))
    if (saved) set({ nav: "workflows", activeRoutineId: saved.id })
    return saved
  },
})

/** A folder that it had before stays, also while it is away. */
async function saveWithFolder(routine: Routine, stored: readonly Routine[]) {
  const isNew = routine.folder && !stored.some(({ id, folder }) => id === routine.id && folder === routine.folder)
  const folder = isNew ? await existingFolder(routine.folder) : routine.folder
  return getBridge()?.routines?.save?.({ ...routine, folder })
}

const BEGINNING_MS = 3_000
const LOOK_AGAIN_MS = 50

/** Why a run that was started has ended before it came to anything. */
async function refusalOfRun(routineId: string, runId: string): Promise<string | undefined> {
  for (const since = Date.now(); Date.now() < since + BEGINNING_MS; await wait(LOOK_AGAIN_MS)) {
    const runs = await quietly(getBridge()?.routines?.runs?.(routineId, 1))
    const run = runs?.find(({ id }) => id === runId)
    if (!run || run.messageId) return undefined
    if (run.status !== "running") return run.error || "It could not be started."
    if (run.chatId) return undefined
  }
  return undefined
}

/** Switched off and without a prompt: the user completes it in the editor. */
function routineForChat(chat: Chat, id: string, now: number): Routine {
  const { projectId, folder, model, effort, memoryVaultIds } = chat
  return {
    id,
    name: chat.title || "Scheduled chat",
    description: "",
    prompt: "",
    enabled: false,
    projectId,
    ...(folder ? { folder } : {}),
    model,
    ...(effort ? { effort } : {}),
    ...(memoryVaultIds ? { memoryVaultIds } : {}),
    engine: chat.engine ?? "pmr",
    permissionMode: chat.permissionMode ?? "auto",
    schedule: { repeat: "daily", atHour: 9, atMinute: 0 },
    target: { kind: "chat", chatId: chat.id },
    iteration: chat.messages.filter(({ role }) => role === "user").length,
    createdAt: now,
    updatedAt: now,
  }
}
