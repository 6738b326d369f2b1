import type { ChatSyncChange } from "../../../common/records/account.ts"
import type { ChatSyncCursor } from "../../../common/records/workspace.ts"
import { withFields, withoutKey } from "../changes.ts"
import { withoutChats } from "../removeChats.ts"
import { normalizeLoadedChats } from "../saving/repairChats.ts"
import type { WorkspaceState } from "../workspaceState.ts"
import { isSyncableChat, type SyncedChat } from "./payload.ts"
import { placeSyncedChats } from "./placeSyncedChats.ts"

/** A change of the server, its payload read. Without a `synced` chat that is no deletion there is nothing to take. */
export interface IncomingChange extends Pick<ChatSyncChange, "id" | "updated_at" | "deleted"> {
  readonly synced?: SyncedChat
}

interface Applied {
  readonly state: Partial<WorkspaceState>
  readonly cursor: ChatSyncCursor
  readonly removedIds: readonly string[]
}

/** Takes over what other devices changed. The newest copy of a chat wins, and the local one when both are of an age. */
export function applyIncomingChats(
  state: WorkspaceState,
  cursor: ChatSyncCursor,
  changes: readonly IncomingChange[],
): Applied {
  const taken = new Map<string, SyncedChat>()
  const removed = new Set<string>()
  let pushed = cursor.pushed
  for (const { id, updated_at, deleted, synced } of changes) {
    const localTime = taken.get(id)?.chat.updatedAt ?? state.chats[id]?.updatedAt
    if (deleted) {
      if (localTime !== undefined && localTime > updated_at) continue
      taken.delete(id)
      removed.add(id)
      pushed = withoutKey(pushed, id)
    } else if (synced && isSyncableChat(synced.chat)) {
      // The server also tells of what it was just sent, which may have been deleted here meanwhile.
      const knownTime = localTime ?? pushed[id]
      if (knownTime !== undefined && knownTime >= updated_at) continue
      taken.set(id, withLocalFields(synced, state, id))
      removed.delete(id)
      pushed = { ...pushed, [id]: updated_at }
    }
  }
  const gone = [...removed].filter((id) => state.chats[id])
  const applied = { ...cursor, pushed }
  if (gone.length === 0 && taken.size === 0) return { state: {}, cursor: applied, removedIds: [] }
  const left = { ...state, ...(gone.length > 0 ? withoutChats(state, gone) : {}) }
  return { state: withTaken(left, [...taken.values()], gone.length > 0), cursor: applied, removedIds: gone }
}

function withTaken(state: WorkspaceState, taken: readonly SyncedChat[], removedSome: boolean): Partial<WorkspaceState> {
  const repaired = normalizeLoadedChats(Object.fromEntries(taken.map(({ chat }) => [chat.id, chat])))
  const synced = taken.map(({ chat, placement }) => ({ chat: repaired[chat.id]!, placement }))
  const fallback = state.projects.find(({ id }) => id === state.activeProjectId) ?? state.projects[0]
  const { projects, chats } = placeSyncedChats(state.projects, synced, fallback?.id)
  const arrived = Object.fromEntries(chats.map((chat) => [chat.id, chat]))
  const { activeChatId, recentChatIds, ui, drafts, queued, replyQuotes, videoMarks } = state
  return {
    chats: { ...state.chats, ...arrived },
    projects,
    activeProjectId: state.activeProjectId || (projects[0]?.id ?? ""),
    ...(removedSome ? { activeChatId, recentChatIds, ui, drafts, queued, replyQuotes, videoMarks } : {}),
  }
}

function withLocalFields(synced: SyncedChat, { chats }: WorkspaceState, id: string): SyncedChat {
  const local = chats[id]
  if (!local) return synced
  // The vaults too: a chat that was to read no memory here would read it again.
  const { folder, cliAddDirs, claudeSessionId, claudeSessionCwd, memoryVaultIds } = local
  const fields = { folder, cliAddDirs, claudeSessionId, claudeSessionCwd, memoryVaultIds }
  return { ...synced, chat: withFields(synced.chat, fields) }
}
