import { nanoid } from "nanoid"
import { changeBetween, withChange } from "../../../common/chats/chatChange.ts"
import { mergeChats, unstored } from "../../../common/chats/mergeChats.ts"
import { mergeMeta } from "../../../common/chats/mergeMeta.ts"
import { isSame } from "../../../common/isSame.ts"
import type { Chat } from "../../../common/records/chat.ts"
import type { AppStateMeta, Project, WorkspaceNews } from "../../../common/records/workspace.ts"
import { getBridge } from "../../bridge.ts"
import { mapChanged, withFields } from "../changes.ts"
import { endChat } from "../endChat.ts"
import { isListed } from "../nextChat.ts"
import { quietly } from "../quietly.ts"
import { withoutChats, withoutRecords } from "../removeChats.ts"
import type { GetState, SetState } from "../slice.ts"
import { repairPlaces } from "../start/repairPlaces.ts"
import { setSyncCursor } from "../sync/cursor.ts"
import { isGrowingHere } from "../turnDrivers.ts"
import type { WorkspaceState } from "../workspaceState.ts"
import { currentSaved, persistedMeta, setSaved } from "./appState.ts"
import { normalizeLoadedChats } from "./repairChats.ts"
import { scheduleStateSave } from "./schedule.ts"

// The application may be started twice on one folder. Then each window shows what the others have saved, as soon as the
// host has seen it. Nothing that this window has not saved yet is lost by that: both are brought together.

type Chats = Readonly<Record<string, Chat>>

/** From now on the workspace follows what other windows on its folder write. */
export function followOtherWindows(set: SetState, get: GetState): void {
  const { appState } = getBridge() ?? {}
  let taking = Promise.resolve()
  let isWaiting = false
  const takeAll = () => {
    if (isWaiting) return taking
    isWaiting = true
    taking = taking.then(async () => {
      isWaiting = false
      while (await quietly(takeNews(set, get)));
    })
    return taking
  }
  appState?.onNews?.(() => void takeAll())
  appState?.onAlone?.(() => {
    // What the other one has written last comes first.
    void takeAll().then(() => set(withoutOrphans))
  })
  // From now on the host tells of them.
  void takeAll()
}

/** An answer that another window was writing when it ended grows no more. */
function withoutOrphans({ chats, streaming }: WorkspaceState): Partial<WorkspaceState> {
  const isOrphaned = (chat: Chat) => !streaming[chat.id] && chat.messages.some((message) => message.streaming)
  const orphaned = Object.fromEntries(Object.entries(chats).filter(([, chat]) => isOrphaned(chat)))
  return Object.keys(orphaned).length > 0 ? { chats: { ...chats, ...normalizeLoadedChats(orphaned) } } : {}
}

/** False when there is none left. */
async function takeNews(set: SetState, get: GetState): Promise<boolean> {
  // The answer contains all that has been sent up to now, and nothing of what comes after.
  const base = currentSaved()
  const news = await quietly(getBridge()?.appState?.news?.(base.heard))
  if (!news) return false
  const { chats } = currentSaved()
  if (!base.chats || !base.meta || !chats) {
    // Only a first save tells what is new here. The host will ask again.
    scheduleStateSave()
    return false
  }
  const taken = withNews(get(), news, { chats: base.chats, meta: base.meta }, chats)
  setSaved({ chats: taken.saved, heard: news.mark, ...(news.meta && { meta: news.meta }) })
  if (taken.meta) setSyncCursor(taken.meta.chatSync)
  for (const id of taken.removedIds) endChat(id)
  const { unsaved: written } = get()
  if (Object.keys(taken.state).length > 0) set(taken.state)
  // A deleted workflow or routine is only listed for what somebody is writing in it.
  const gone = Object.keys(written).filter((key) => !get().unsaved[key])
  if (gone.some((key) => key.startsWith("workflow:"))) void get().loadWorkflows()
  if (gone.some((key) => key.startsWith("routine:"))) void get().loadRoutines()
  if (taken.isOutdated) scheduleStateSave()
  return true
}

interface Taken {
  /** What changes in the workspace. */
  readonly state: Partial<WorkspaceState>
  /** The chats as the host has them now. */
  readonly saved: Chats
  readonly removedIds: readonly string[]
  /** The files lack what this window has saved before, so it has to do that again. */
  readonly isOutdated: boolean
  readonly meta: AppStateMeta | undefined
}

/** `base` is what the others began from, `saved` what this window has sent since. */
export function withNews(
  state: WorkspaceState,
  news: WorkspaceNews,
  base: { readonly chats: Chats; readonly meta: AppStateMeta },
  saved: Chats,
): Taken {
  const [chats, savedChats]: [Record<string, Chat>, Record<string, Chat>] = [{}, {}]
  let isOutdated = news.lost.length > 0
  for (const [id, theirs] of Object.entries(readChats(news, base.chats))) {
    const [ours, before] = [state.chats[id], base.chats[id]]
    // Deleted here meanwhile.
    if (!ours && before) continue
    // Somebody has put an older file there, such as a backup. What was said since is no deletion.
    if (before && theirs.updatedAt < before.updatedAt) {
      chats[id] = withOwnAnswers(mergeChats(ours ?? before, theirs), ours)
      savedChats[id] = theirs
      isOutdated = true
      continue
    }
    const merged = brought(ours, theirs, before)
    chats[id] = withOwnAnswers(merged, ours)
    savedChats[id] = saved[id] === ours ? merged : brought(saved[id], theirs, before)
  }
  const removedIds = news.removed.filter((id) => state.chats[id])
  const isChanged = Object.entries(chats).some(([id, chat]) => chat !== state.chats[id])
  const withChats = isChanged ? { ...state, chats: { ...state.chats, ...chats } } : state
  const left = removedIds.length > 0 ? { ...withChats, ...withoutChats(withChats, removedIds) } : withChats
  // What the others have removed from a project is no change of ours, which would keep a project that they have deleted.
  const ours = persistedMeta({ ...left, projects: withChats.projects })
  const meta = news.meta && mergeMeta(ours, news.meta, base.meta)
  const next = meta ? withMeta(left, meta) : left
  return {
    state: changedFields(state, next),
    saved: withoutRecords({ ...saved, ...savedChats }, new Set([...news.removed, ...news.lost])),
    removedIds,
    meta,
    isOutdated,
  }
}

/** Where nothing has been written here since, the chat is as the others have left it. */
const brought = (ours: Chat | undefined, theirs: Chat, before: Chat | undefined): Chat =>
  !ours || ours === before ? theirs : mergeChats(ours, theirs, before)

/** Whatever others take an answer for that grows here, it stays as it is. */
function withOwnAnswers(chat: Chat, ours: Chat | undefined): Chat {
  const growing = new Map(ours?.messages.filter(isGrowingHere).map((message) => [message.id, message]))
  if (growing.size === 0) return chat
  return withFields(chat, { messages: mapChanged(chat.messages, (message) => growing.get(message.id) ?? message) })
}

function readChats({ chats, changed }: WorkspaceNews, base: Chats): Chats {
  const whole = Object.entries(chats).map(([id, saved]) => {
    const chat = { ...saved, messages: saved.messages ?? [], artifacts: saved.artifacts ?? [] }
    // What is the same stays the same record, with what is never saved.
    const change = base[id] && changeBetween(base[id], chat, (one, other) => isSame(one, other, unstored))
    return [id, change ? withChange(base[id]!, change) : chat] as const
  })
  const parts = Object.entries(changed).flatMap(([id, change]) =>
    base[id] ? [[id, withChange(base[id], change)] as const] : [],
  )
  return Object.fromEntries([...whole, ...parts])
}

function withMeta(state: WorkspaceState, meta: AppStateMeta): WorkspaceState {
  const { projects, drafts, unsaved, events, lastChatConfig } = meta
  const placed = withPlaces({ ...state, projects }, state.projects)
  const isKnown = placed.projects.some(({ id }) => id === state.activeProjectId)
  return {
    ...placed,
    events,
    lastChatConfig,
    unsaved: withForms(state, unsaved ?? {}),
    drafts,
    activeProjectId: isKnown ? state.activeProjectId : (placed.projects[0]?.id ?? ""),
  }
}

/**
 * One window may delete or move what another one has just filed. Every chat still stands in a list, and no list names a
 * chat that is gone. `before` may name some that could not be read, which keep their places.
 */
function withPlaces(state: WorkspaceState, before: readonly Project[]): WorkspaceState {
  const { projects, chats, comingChatIds } = state
  const placed = new Set(listedIn(projects))
  const isLost = (chat: Chat) => isListed(chat) && !chat.archived && !placed.has(chat.id)
  const known = new Set([...Object.keys(chats), ...comingChatIds, ...listedIn(before)])
  if ([...placed].every((id) => known.has(id)) && !Object.values(chats).some(isLost)) return state
  return { ...state, ...repairPlaces(projects, Object.values(chats), (id) => known.has(id), nanoid(8)) }
}

const listedIn = (projects: readonly Project[]): readonly string[] =>
  projects.flatMap(({ chatIds, groups }) => [...chatIds, ...groups.flatMap((group) => group.chatIds)])

/** A form that is being saved here still is. */
function withForms({ unsaved }: WorkspaceState, merged: WorkspaceState["unsaved"]): WorkspaceState["unsaved"] {
  const keys = [...new Set([...Object.keys(unsaved), ...Object.keys(merged)])]
  const forms = keys.map((key) => [key, merged[key] && { ...merged[key], isSaving: unsaved[key]?.isSaving }])
  return withFields(unsaved, Object.fromEntries(forms.filter(([key, form]) => !isSame(form, unsaved[key as string]))))
}

function changedFields(before: WorkspaceState, after: WorkspaceState): Partial<WorkspaceState> {
  const keys = (Object.keys(after) as (keyof WorkspaceState)[]).filter((key) => after[key] !== before[key])
  return Object.fromEntries(keys.map((key) => [key, after[key]]))
}
