import { nanoid } from "nanoid"
import type { Chat } from "../../../common/records/chat.ts"
import type { SavedChats } from "../../../common/records/workspace.ts"
import { getBridge } from "../../bridge.ts"
import { endChat } from "../endChat.ts"
import { backfillChatVaults } from "../newChat.ts"
import { patiently } from "../quietly.ts"
import { goesWithProject } from "../removeProject.ts"
import { addSavedChats } from "../saving/appState.ts"
import { asSaved } from "../saving/repairChats.ts"
import { noteDeletedChats } from "../sharedChats.ts"
import type { GetState, SetState } from "../slice.ts"
import { currentSyncCursor, setSyncCursor, withoutLostChats } from "../sync/cursor.ts"
import type { WorkspaceState } from "../workspaceState.ts"
import { repairPlaces } from "./repairPlaces.ts"
import { restoredChats } from "./restoreWorkspace.ts"

// A start does not wait for thousands of messages that nobody looks at: it begins with the open chat and the first rows
// of the sidebar, and the other chats follow. A chat is in the store whole or not at all, so nothing can save or send
// half of one. Until the last has come, being absent does not mean being deleted: nothing syncs, and no save is whole.

/** Brings the chats that the start has left out, in portions between which the page draws. False when some stay away. */
export async function bringComingChats(set: SetState, get: GetState, chatOrder: readonly string[]): Promise<boolean> {
  const ask = (ids: readonly string[]) => patiently(() => getBridge()?.appState?.more?.(ids))
  let next: ReturnType<typeof ask> | undefined
  while (get().comingChatIds.length > 0) {
    const portion = await (next ?? ask(get().comingChatIds))
    if (!portion) return false
    // The host reads the next one while the page takes this one in.
    const left = notIn(portion, get().comingChatIds)
    next = left.length > 0 ? ask(left) : undefined
    const { state, unchanged, deleted } = withArrivedChats(get(), portion, chatOrder, nanoid(8))
    noteDeletedChats(get, deleted)
    for (const { id } of deleted) endChat(id)
    setSyncCursor(withoutLostChats(currentSyncCursor(), portion.unreadable))
    addSavedChats(unchanged)
    set({ ...state, chats: backfillChatVaults({ ...get(), ...state }) })
  }
  return true
}

type Arriving = Pick<WorkspaceState, "projects" | "chats" | "comingChatIds">

interface Arrived {
  readonly state: Arriving
  /** The chats of this portion as the host has them. */
  readonly unchanged: SavedChats["chats"]
  /** Those among them that went with their project before they came. The next save removes them. */
  readonly deleted: readonly Chat[]
}

/** The user may have changed anything meanwhile. */
function withArrivedChats(
  { projects, chats, comingChatIds, removedProjectIds }: Arriving & Pick<WorkspaceState, "removedProjectIds">,
  portion: SavedChats,
  chatOrder: readonly string[],
  newProjectId: string,
): Arrived {
  const all = restoredChats(portion).filter(({ id }) => !chats[id] && comingChatIds.includes(id))
  const deleted = all.filter((chat) => removedProjectIds.some((id) => goesWithProject(chat, id)))
  const arrived = all.filter((chat) => !deleted.includes(chat))
  const placed = repairPlaces(projects, arrived, () => true, newProjectId)
  const known = { ...chats, ...placed.chats }
  const ids = new Set([...chatOrder.filter((id) => known[id]), ...Object.keys(known)])
  return {
    state: {
      projects: placed.projects,
      chats: Object.fromEntries([...ids].map((id) => [id, known[id]!])),
      comingChatIds: notIn(portion, comingChatIds),
    },
    unchanged: asSaved(all, portion.chats),
    deleted,
  }
}

const notIn = ({ chats, unreadable }: SavedChats, ids: readonly string[]) =>
  ids.filter((id) => !chats[id] && !unreadable.includes(id))
