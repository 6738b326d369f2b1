import { isRecord, listOf, recordOf, recordsIn, textOf } from "../../../common/json.ts"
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
import { isListed } from "../nextChat.ts"
import { emptyProject, WORKSPACE } from "../placement.ts"
import { goesWithProject } from "../removeProject.ts"
import { normalizeLoadedChats } from "../saving/repairChats.ts"
import type { WorkspaceState } from "../workspaceState.ts"
import { repairPlaces } from "./repairPlaces.ts"

type Restored = Pick<
  WorkspaceState,
  | "projects"
  | "chats"
  | "comingChatIds"
  | "removedProjectIds"
  | "activeProjectId"
  | "activeChatId"
  | "drafts"
  | "unsaved"
  | "activeWorkflowId"
  | "activeRoutineId"
  | "lastChatConfig"
  | "events"
>

/** The workspace of the last run. It may come from an older version, or from a save that was cut off. */
export function restoredWorkspace(
  saved: SavedAppState,
  lastChatConfig: LastChatConfig,
  newProjectId: string,
): Restored {
  const { unreadable = [] } = saved
  const removedProjectIds = listOf(saved.removedProjectIds).filter((id) => typeof id === "string")
  const goes = (chat: Chat) => removedProjectIds.some((id) => goesWithProject(chat, id))
  const all = restoredChats(saved)
  const loaded = all.filter((chat) => !goes(chat))
  // Whoever brings the others in time deletes these, too.
  const coming = [...all.filter(goes).map(({ id }) => id), ...(saved.coming ?? [])]
  // A chat that could not be read keeps its place, too: the server may bring it back.
  const absent = new Set([...coming, ...unreadable])
  const listed = readProjects(saved.projects)
  const known = saved.split ? listed : [...listed, ...lostProjects(listed, loaded)]
  const { projects, chats } = repairPlaces(known, loaded, (id) => absent.has(id), newProjectId)
  const active = chats[textOf(saved.activeChatId)]
  const shown = active && active.id !== ASSISTANT_CHAT_ID && !active.libraryDocId ? active : undefined
  return {
    projects,
    chats,
    comingChatIds: coming,
    removedProjectIds,
    activeProjectId: (projects.find(({ id }) => id === saved.activeProjectId) ?? projects[0])?.id ?? "",
    activeChatId: shown?.id ?? "",
    drafts: readDrafts(saved.drafts, (id) => id in chats || absent.has(id)),
    ...readUnsaved(saved.unsaved),
    lastChatConfig: readLastChatConfig(saved.lastChatConfig) ?? lastChatConfig,
    events: (listOf(saved.events) as readonly ActivityEvent[]).slice(0, MAX_ACTIVITY_EVENTS),
  }
}

export function restoredChats({ chats, growing }: Pick<SavedAppState, "chats" | "growing">): readonly Chat[] {
  return Object.values(normalizeLoadedChats(chats, growing)).map((chat) =>
    withFields(chat, { model: offeredModel(chat.model) }),
  )
}

/** When the list of projects was lost, their chats stay together, and out of the working folders of others. */
function lostProjects(projects: readonly Project[], chats: readonly Chat[]): readonly Project[] {
  const named = new Set(chats.filter((chat) => isListed(chat) && !chat.archived).map((chat) => textOf(chat.projectId)))
  const lost = [...named].filter((id) => id && !projects.some((project) => project.id === id))
  return lost.map((id, index) => emptyProject(id, index === 0 ? WORKSPACE : `${WORKSPACE} ${index + 1}`))
}

function readProjects(saved: unknown): readonly Project[] {
  return recordsIn(saved as readonly Project[]).map((project) => ({
    ...project,
    path: project.path ?? "",
    groups: recordsIn(project.groups).map((group) => ({ ...group, chatIds: textsIn(group.chatIds) })),
    chatIds: textsIn(project.chatIds),
  }))
}

const textsIn = (saved: unknown): readonly string[] => listOf(saved).filter((text) => typeof text === "string")

function readDrafts(saved: unknown, isKnown: (chatId: string) => boolean): Readonly<Record<string, string>> {
  const entries = isRecord(saved) ? Object.entries(saved) : []
  return Object.fromEntries(
    entries.filter((entry): entry is [string, string] => isKnown(entry[0]) && textOf(entry[1]) !== ""),
  )
}

/** What lay in the forms. The workflow or routine that was being written is shown first. */
function readUnsaved(saved: unknown): Pick<Restored, "unsaved" | "activeWorkflowId" | "activeRoutineId"> {
  const forms = Object.entries(recordOf(saved)).flatMap(([key, form]) =>
    isRecord(form) && isRecord(form.from) && isRecord(form.now)
      ? [[key, { from: form.from, now: form.now }] as const]
      : [],
  )
  const [kind, id = ""] = forms.findLast(([key]) => /^(workflow|routine):/.test(key))?.[0].split(":") ?? []
  return {
    unsaved: Object.fromEntries(forms),
    activeWorkflowId: kind === "workflow" ? id : "",
    activeRoutineId: kind === "routine" ? id : "",
  }
}

function readLastChatConfig(saved: LastChatConfig | undefined): LastChatConfig | undefined {
  if (!textOf(saved?.model)) return undefined
  const { engine, model, effort, claudeModel, claudeEffort } = saved!
  return withFields({ model: offeredModel(model) } as LastChatConfig, { engine, effort, claudeModel, claudeEffort })
}
