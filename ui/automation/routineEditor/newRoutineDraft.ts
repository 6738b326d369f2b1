import { nanoid } from "nanoid"
import { workingModel } from "../../../common/models/ownModels.ts"
import type { Routine } from "../../../common/records/automation.ts"
import { useAppStore } from "../../state/store.ts"

const DEFAULT_ROUTINE_MODEL = workingModel.id
export const DEFAULT_NOTES_FILE = "_routine/notes.md"

/** Switched off and without a prompt: the user completes it in the editor. */
function newRoutineDraft(model = DEFAULT_ROUTINE_MODEL, now = Date.now()): Routine {
  return {
    id: `rt_${nanoid(8)}`,
    name: "New routine",
    description: "",
    prompt: "",
    enabled: false,
    model,
    permissionMode: "auto",
    schedule: { repeat: "daily", atHour: 9, atMinute: 0 },
    target: { kind: "fresh" },
    iteration: 0,
    stateFile: DEFAULT_NOTES_FILE,
    createdAt: now,
    updatedAt: now,
  }
}

/** Stores a new routine with the model of the open chat, in the open project, and shows it. */
export async function createRoutine(): Promise<void> {
  const { chats, activeChatId, activeProjectId, saveRoutine, setActiveRoutine } = useAppStore.getState()
  const saved = await saveRoutine({
    ...newRoutineDraft(chats[activeChatId]?.model || undefined),
    projectId: activeProjectId || undefined,
  })
  if (saved) setActiveRoutine(saved.id)
}
