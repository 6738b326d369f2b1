import { type ChatChange, changeBetween } from "../../../common/chats/chatChange.ts"
import { messageOf } from "../../../common/failure.ts"
import type { Chat } from "../../../common/records/chat.ts"
import type { AppStateMeta, AppStatePatch } from "../../../common/records/workspace.ts"
import { getBridge } from "../../bridge.ts"
import { withoutRecords } from "../removeChats.ts"
import { currentSyncCursor } from "../sync/cursor.ts"
import type { WorkspaceState } from "../workspaceState.ts"
import { stripModelAttachmentData, stripModelData } from "./stripAttachments.ts"

type Chats = Readonly<Record<string, Chat>>

/** New chats that go to the host together hold up the page for less than a frame or two. */
const PORTION_CHARS = 300_000

/** What the host has, or will have once it has worked off what was sent. */
interface Saved {
  /** Null: unknown, so the next save is whole. */
  readonly chats: Chats | null
  readonly meta: AppStateMeta | null
  /** The mark of the latest news of other windows that was taken in. */
  readonly heard: number
}

let saved: Saved = { chats: null, meta: null, heard: 0 }

export const currentSaved = (): Saved => saved

export function setSaved(fields: Partial<Saved>): void {
  saved = { ...saved, ...fields }
}

/** For chats that come after the start. */
export function addSavedChats(chats: Chats): void {
  if (saved.chats) setSaved({ chats: { ...saved.chats, ...chats } })
}

/**
 * Sends what has changed to the host. It does not wait: the host handles saves in the order in which they were sent, also
 * while the page unloads. `onAnswer` hears why a save was refused, or null, and whether some
 * of it has to be sent again. False when more is left to be sent: many
 * chats may have come at once, and what the user has just done goes first.
 */
export function persistAppState(
  state: WorkspaceState,
  onAnswer: (failure: string | null, isLeft?: boolean) => void,
): boolean {
  const appState = getBridge()?.appState
  if (appState?.patch) {
    const before = saved.chats
    const { patch, isWhole } = statePatch(state, saved)
    const sent = { ...patch.chats, ...patch.changed }
    setSaved({ chats: isWhole ? state.chats : savedAfter(state, before!, sent), meta: patch.meta! })
    appState.patch(patch).then(
      (answer) => {
        // Their files are damaged, so they are sent whole.
        if (Array.isArray(answer)) forget(answer)
        onAnswer(null, Array.isArray(answer))
      },
      (error: unknown) => {
        forget([...Object.keys(sent), ...patch.removed!], before)
        onAnswer(messageOf(error))
      },
    )
    return isWhole
  }
  if (appState?.set) {
    const whole = { ...persistedMeta(state), chats: stripped(Object.values(state.chats)) }
    appState.set(whole).then(
      () => onAnswer(null),
      (error: unknown) => onAnswer(messageOf(error)),
    )
  }
  return true
}

/** Chats that have not been sent stay as the host has them. */
function savedAfter({ chats }: WorkspaceState, before: Chats, sent: object): Chats {
  const ids = Object.keys(chats).filter((id) => id in before || id in sent)
  return Object.fromEntries(ids.map((id) => [id, id in sent ? chats[id]! : before[id]!]))
}

/** The host has these chats as they were `before`, or not at all. */
function forget(ids: readonly string[], before: Chats | null = {}): void {
  const known = ids.filter((id) => before?.[id]).map((id) => [id, before![id]!])
  const chats = saved.chats && before && { ...withoutRecords(saved.chats, new Set(ids)), ...Object.fromEntries(known) }
  setSaved({ chats })
}

interface NextPatch {
  readonly patch: AppStatePatch
  readonly isWhole: boolean
}

export function statePatch(state: WorkspaceState, { chats: before, meta, heard }: Saved): NextPatch {
  const changed: Record<string, ChatChange> = {}
  const unknown: Chat[] = []
  for (const chat of Object.values(state.chats)) {
    const known = before?.[chat.id]
    if (known === chat) continue
    const change = known && changeBetween(known, chat)
    if (change) changed[chat.id] = strippedChange(change)
    else unknown.push(chat)
  }
  // What the user has just begun is the newest. A quit may have no time for the others, which the server still has.
  const whole = stripped(unknown.sort((one, other) => other.updatedAt - one.updatedAt))
  const chats = before ? firstPortion(whole) : whole
  const isWhole = Object.keys(chats).length === unknown.length
  const next = persistedMeta(state)
  return {
    patch: {
      // How far the server's changes have come must never be ahead of the chats.
      meta: isWhole || !meta ? next : { ...next, chatSync: meta.chatSync },
      chats,
      changed,
      removed: Object.keys(before ?? {}).filter((id) => !state.chats[id]),
      // A whole save would remove the chats that are still to come.
      full: before === null && state.comingChatIds.length === 0,
      heard,
      waiting: waitingTexts(state),
    },
    isWhole,
  }
}

function firstPortion(chats: Chats): Chats {
  const entries = Object.entries(chats)
  if (entries.length < 2) return chats
  let chars = 0
  const end = entries.findIndex(([, chat], index) => {
    if (chars > PORTION_CHARS && index > 0) return true
    chars += JSON.stringify(chat).length
    return false
  })
  return end < 0 ? chats : Object.fromEntries(entries.slice(0, end))
}

export function persistedMeta(state: WorkspaceState): AppStateMeta {
  const { projects, activeProjectId, activeChatId, drafts, unsaved, lastChatConfig, events, chats } = state
  return {
    projects,
    activeProjectId,
    activeChatId,
    drafts,
    unsaved: writtenForms(unsaved),
    lastChatConfig,
    events,
    chatSync: currentSyncCursor(),
    chatOrder: [...Object.keys(chats), ...state.comingChatIds],
    removedProjectIds: state.comingChatIds.length > 0 ? state.removedProjectIds : [],
  }
}

const waitingTexts = ({ queued }: WorkspaceState) =>
  Object.fromEntries(Object.entries(queued).map(([id, messages]) => [id, messages.map(({ text }) => text).join("\n")]))

/** Which forms it is saving is this window's own business. */
function writtenForms(forms: WorkspaceState["unsaved"]): WorkspaceState["unsaved"] {
  if (!Object.values(forms).some(({ isSaving }) => isSaving)) return forms
  return Object.fromEntries(Object.entries(forms).map(([key, { from, now }]) => [key, { from, now }]))
}

function stripped(chats: readonly Chat[]): Chats {
  return Object.fromEntries(chats.map((chat) => [chat.id, stripModelAttachmentData(chat)]))
}

function strippedChange({ messages, ...change }: ChatChange): ChatChange {
  if (!messages) return change
  const put = messages.put.map((one) => ({ ...one, element: stripModelData(one.element) }))
  return { ...change, messages: { ...messages, put } }
}
