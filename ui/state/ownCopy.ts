import type { Chat } from "../../common/records/chat.ts"
import { mapChanged, withFields, withoutKey } from "./changes.ts"
import { endChat } from "./endChat.ts"
import { withoutFiled } from "./placement.ts"
import { withoutRecords } from "./removeChats.ts"
import { pageService } from "./services.ts"
import type { GetState, SetState } from "./slice.ts"
import { formsOfChats } from "./unsaved/unsaved.ts"
import type { WorkspaceState } from "./workspaceState.ts"

// A shared chat has one id on all computers of a user. What was written in it for nobody else goes on in a chat of its
// own: under the same id the one would be published, or deleted, with the other.

/** Gives the chat an id of its own, which is the answer. It keeps its place, what is typed into it and the screen. */
export function separateChat(set: SetState, get: GetState, chatId: string): string {
  const ownId = ownIdOf(get(), chatId)
  moveMessageBox(set, chatId, ownId)
  set((state) => withOwnId(state, chatId, ownId))
  endChat(chatId)
  return ownId
}

/** The same while a message leaves its message box, which is emptied after that. */
export function separateWhileSending(set: SetState, get: GetState, chatId: string): string {
  const ownId = ownIdOf(get(), chatId)
  set((state) => withOwnId(state, chatId, ownId))
  setTimeout(() => moveMessageBox(set, chatId, ownId), 0)
  return ownId
}

/** The same on every computer and in every window, so that two that do it at once make one copy. */
export function ownIdOf({ chats, streaming, drafts }: WorkspaceState, chatId: string): string {
  const said = chats[chatId]?.messages ?? []
  for (let count = 1; ; count++) {
    const id = `${chatId}-own${count > 1 ? count : ""}`
    const known = chats[id]
    if (!known) return id
    const ids = new Set(known.messages.map((message) => message.id))
    const isFree = !known.sharedDocId && !streaming[id] && !(drafts[id] && drafts[chatId])
    if (isFree && said.every((message) => ids.has(message.id))) return id
  }
}

export const isOwnCopyOf = (id: string, chatId: string): boolean => id.startsWith(`${chatId}-own`)

function withOwnId(state: WorkspaceState, chatId: string, ownId: string): Partial<WorkspaceState> {
  const chat = state.chats[chatId]
  if (!chat) return {}
  const rename = (id: string) => (id === chatId ? ownId : id)
  const renameAll = (ids: readonly string[]) => (ids.includes(chatId) ? [...new Set(ids.map(rename))] : ids)
  const follow = (other: Chat) =>
    withFields(other, {
      parentChatId: other.parentChatId && rename(other.parentChatId),
      linkedChatIds: other.linkedChatIds && renameAll(other.linkedChatIds),
    })
  const others = Object.entries(withoutKey(state.chats, chatId)).map(([id, other]) => [id, follow(other)] as const)
  const { ui } = state
  const renamePanel = <Panel extends { readonly id: string }>(panel: Panel) =>
    withFields<{ readonly id: string }>(panel, { id: rename(panel.id) }) as Panel
  return {
    // A copy that is here already holds all of it.
    chats: { [ownId]: { ...chat, id: ownId }, ...Object.fromEntries(others) },
    projects: mapChanged(withoutFiled(state.projects, new Set([ownId])), (project) =>
      withFields(project, {
        chatIds: renameAll(project.chatIds),
        groups: mapChanged(project.groups, (group) => withFields(group, { chatIds: renameAll(group.chatIds) })),
      }),
    ),
    activeChatId: rename(state.activeChatId),
    recentChatIds: renameAll(state.recentChatIds),
    queued: renamed(state.queued, chatId, ownId),
    unsaved: formsOfChats(state.unsaved, new Set([chatId])).reduce(
      (forms, key) => renamed(forms, key, key.replace(`:${chatId}`, `:${ownId}`)),
      state.unsaved,
    ),
    ui: withFields(ui, {
      tiles: mapChanged(
        ui.tiles.filter(({ id }) => id !== ownId),
        renamePanel,
      ),
      activeTileId: ui.activeTileId && rename(ui.activeTileId),
      fullscreenTileId: ui.fullscreenTileId && rename(ui.fullscreenTileId),
      companionChatId: ui.companionChatId && rename(ui.companionChatId),
      solo: ui.solo && renamePanel(ui.solo),
    }),
  }
}

function moveMessageBox(set: SetState, chatId: string, ownId: string): void {
  pageService("moveMessageBox")?.(chatId, ownId)
  set(({ drafts, replyQuotes, videoMarks }) => ({
    drafts: renamed(drafts, chatId, ownId),
    replyQuotes: renamed(replyQuotes, chatId, ownId),
    videoMarks: renamed(videoMarks, chatId, ownId),
  }))
}

function renamed<Value>(records: Readonly<Record<string, Value>>, from: string, to: string) {
  const value = records[from]
  return value === undefined ? records : { ...withoutRecords(records, new Set([from])), [to]: value }
}
