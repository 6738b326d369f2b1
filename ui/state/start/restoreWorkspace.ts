import { isRecord, listOf, textOf } from "../../../common/json.ts"
import type { Chat } from "../../../common/records/chat.ts"
import {
  type ActivityEvent,
  ASSISTANT_CHAT_ID,
  type LastChatConfig,
  MAX_ACTIVITY_EVENTS,
  type Project,
  type SavedAppState,
} from "../../../common/records/workspace.ts"
import { withFields } from "../changes.ts"
import { offeredModel } from "../defaultModel.ts"
import { normalizeLoadedChats } from "../saving/repairChats.ts"
import type { WorkspaceState } from "../workspaceState.ts"
import { repairPlaces } from "./repairPlaces.ts"

type Restored = Pick<
  WorkspaceState,
  "projects" | "chats" | "activeProjectId" | "activeChatId" | "drafts" | "lastChatConfig" | "events"
>

/** The workspace of the last run. It may come from an older version, or from a save that was cut off. */
export function restoredWorkspace(
  saved: SavedAppState,
  lastChatConfig: LastChatConfig,
  newProjectId: string,
): Restored {
  const loaded = Object.values(normalizeLoadedChats(saved.chats)).map((chat) =>
    withFields(chat, { model: offeredModel(chat.model) }),
  )
  const { projects, chats } = repairPlaces(readProjects(saved.projects), loaded, saved.unread ?? [], newProjectId)
  const shown = chats[textOf(saved.activeChatId)]
  return {
    projects,
    chats,
    activeProjectId: (projects.find(({ id }) => id === saved.activeProjectId) ?? projects[0])?.id ?? "",
    activeChatId: shown && shown.id !== ASSISTANT_CHAT_ID && !shown.libraryDocId ? shown.id : "",
    drafts: readDrafts(saved.drafts, chats),
    lastChatConfig: readLastChatConfig(saved.lastChatConfig) ?? lastChatConfig,
    events: (listOf(saved.events) as readonly ActivityEvent[]).slice(0, MAX_ACTIVITY_EVENTS),
  }
}

function readProjects(saved: unknown): readonly Project[] {
  return (listOf(saved).filter(isRecord) as unknown as readonly Project[]).map((project) => ({
    ...project,
    path: project.path ?? "",
    groups: (project.groups ?? []).map((group) => ({ ...group, chatIds: group.chatIds ?? [] })),
    chatIds: project.chatIds ?? [],
  }))
}

function readDrafts(saved: unknown, chats: Readonly<Record<string, Chat>>): Readonly<Record<string, string>> {
  const entries = isRecord(saved) ? Object.entries(saved) : []
  return Object.fromEntries(
    entries.filter((entry): entry is [string, string] => Boolean(chats[entry[0]] && textOf(entry[1]))),
  )
}

function readLastChatConfig(saved: LastChatConfig | undefined): LastChatConfig | undefined {
  if (!textOf(saved?.model)) return undefined
  const { engine, model, effort, claudeModel, claudeEffort } = saved!
  return withFields({ model: offeredModel(model) } as LastChatConfig, { engine, effort, claudeModel, claudeEffort })
}
