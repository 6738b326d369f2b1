import type { Chat } from "../../common/records/chat.ts"
import type { ActivityEvent } from "../../common/records/workspace.ts"
import { withFields } from "./changes.ts"
import { pickNextChat } from "./nextChat.ts"
import { withoutFiled } from "./placement.ts"
import { withoutPanels } from "./tiles.ts"
import { formsOfChats } from "./unsaved/unsaved.ts"
import type { WorkspaceState } from "./workspaceState.ts"

type Chats = Readonly<Record<string, Chat>>

/** Takes chats out of the workspace and repairs all that named them: forks, links, lists, panels, the chat on screen. */
export function withoutChats(state: WorkspaceState, removedIds: readonly string[]) {
  const removed = new Set(removedIds)
  const chats = withoutRecords(state.chats, removed)
  const active = state.chats[state.activeChatId]
  return {
    chats: repairForksAndLinks(chats, state.chats, removed),
    projects: withoutFiled(state.projects, removed),
    activeChatId:
      active && removed.has(active.id)
        ? pickNextChat(chats, state.recentChatIds, active.id, active.projectId)
        : state.activeChatId,
    events: withoutPrompts(state.events, removed),
    recentChatIds: keepIds(state.recentChatIds, removed),
    ui: withoutPanels(state.ui, (id) => removed.has(id)),
    drafts: withoutRecords(state.drafts, removed),
    queued: withoutRecords(state.queued, removed),
    replyQuotes: withoutRecords(state.replyQuotes, removed),
    videoMarks: withoutRecords(state.videoMarks, removed),
    unsaved: withoutRecords(state.unsaved, new Set(formsOfChats(state.unsaved, removed))),
  } satisfies Partial<WorkspaceState>
}

/** What was said in the chats is not to be read anywhere else. */
function withoutPrompts(events: readonly ActivityEvent[], removed: ReadonlySet<string>): readonly ActivityEvent[] {
  const isGone = ({ kind, chatId }: ActivityEvent) =>
    kind === "prompt_sent" && chatId !== undefined && removed.has(chatId)
  return events.some(isGone) ? events.filter((event) => !isGone(event)) : events
}

function repairForksAndLinks(chats: Chats, before: Chats, removed: ReadonlySet<string>): Chats {
  const repaired = Object.values(chats).filter(
    ({ parentChatId, linkedChatIds }) =>
      (parentChatId && removed.has(parentChatId)) || linkedChatIds?.some((id) => removed.has(id)),
  )
  if (repaired.length === 0) return chats
  return {
    ...chats,
    ...Object.fromEntries(repaired.map((chat) => [chat.id, repair(chat, before, removed)])),
  }
}

function repair(chat: Chat, before: Chats, removed: ReadonlySet<string>): Chat {
  const links = chat.linkedChatIds?.filter((id) => !removed.has(id))
  const orphaned = chat.parentChatId !== undefined && removed.has(chat.parentChatId)
  return withFields(chat, {
    ...(links ? { linkedChatIds: links.length > 0 ? links : undefined } : {}),
    ...(orphaned
      ? {
          parentChatId: survivingAncestor(chat, before, removed),
          forkedFromMessageId: undefined,
          forkPointIndex: undefined,
        }
      : {}),
  })
}

/** The nearest ancestor that stays. */
function survivingAncestor(chat: Chat, before: Chats, removed: ReadonlySet<string>): string | undefined {
  const seen = new Set([chat.id])
  let id = chat.parentChatId
  while (id !== undefined && removed.has(id) && !seen.has(id)) {
    seen.add(id)
    id = before[id]?.parentChatId
  }
  return id !== undefined && !seen.has(id) && before[id] ? id : undefined
}

function keepIds(ids: readonly string[], removed: ReadonlySet<string>): readonly string[] {
  return ids.some((id) => removed.has(id)) ? ids.filter((id) => !removed.has(id)) : ids
}

export function withoutRecords<Value>(
  records: Readonly<Record<string, Value>>,
  removed: ReadonlySet<string>,
): Readonly<Record<string, Value>> {
  const gone = [...removed].filter((id) => id in records)
  if (gone.length === 0) return records
  const left = { ...records }
  for (const id of gone) delete left[id]
  return left
}
