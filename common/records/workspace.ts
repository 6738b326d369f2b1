import type { ChatChange } from "../chats/chatChange.ts"
import type { Chat, CliEngineId } from "./chat.ts"
import type { EffortLevel } from "./models.ts"

export const ASSISTANT_CHAT_ID = "__assistant__"
export const MAX_RECENT_CHATS = 30
export const MAX_ACTIVITY_EVENTS = 80

export const groupColorNames = [
  "jade",
  "blue",
  "mauve",
  "amber",
  "rose",
  "sky",
  "lime",
  "violet",
  "coral",
  "slate",
] as const
export type GroupColor = (typeof groupColorNames)[number]

export interface ChatGroup {
  readonly kind: "group"
  readonly id: string
  readonly name: string
  readonly color: GroupColor
  readonly chatIds: readonly string[]
  readonly collapsed?: boolean
}

export interface Project {
  readonly id: string
  readonly name: string
  /** Working folder, "" when there is none. */
  readonly path: string
  readonly groups: readonly ChatGroup[]
  /** The chats outside the groups, in display order. */
  readonly chatIds: readonly string[]
  readonly collapsed?: boolean
}

/** The sections of the window. */
export type NavTab = "sessions" | "forktree" | "library" | "workflows" | "memory" | "settings"

/** One panel of the grid. */
export interface Tile {
  readonly id: string
  readonly kind: "chat" | "terminal"
}

export interface TerminalSession {
  readonly id: string
  readonly label: string
  readonly cwd: string
  readonly isAlive: boolean
  readonly createdAt: number
  readonly initialCommand?: string
  readonly projectId: string
  readonly groupId: string | null
  readonly error?: string
}

export interface Toast {
  readonly id: string
  readonly kind: "info" | "warn" | "success"
  readonly text: string
  /** Milliseconds; 0 keeps it until it is closed. */
  readonly ttl?: number
}

export type ActivityKind =
  | "prompt_sent"
  | "chat_created"
  | "chat_forked"
  | "chat_archived"
  | "chat_unarchived"
  | "chat_deleted"
  | "chat_closed"
  | "model_changed"
  | "effort_changed"
  | "setting_changed"
  | "chat_moved"
  | "project_created"
  | "group_created"
  | "chats_linked"
  | "workflow_created"
  | "routine_created"
  | "routine_run"
  | "memory_saved"
  | "cloud_doc_created"

export interface ActivityEvent {
  readonly id: string
  readonly kind: ActivityKind
  readonly at: number
  /** At most 200 characters. */
  readonly label: string
  readonly chatId?: string
}

/** What the next new chat starts from. */
export interface LastChatConfig {
  readonly model: string
  readonly effort?: EffortLevel
  readonly engine?: CliEngineId
  readonly claudeModel?: string
  readonly claudeEffort?: string
}

export interface ChatMoveTarget {
  readonly projectId: string
  /** Absent or null for the chats outside the groups. */
  readonly groupId?: string | null
  readonly targetChatId?: string
  /** Anything but "after" means before. */
  readonly position?: "before" | "after"
}

export interface PendingChatMove {
  readonly chatId: string
  readonly dest: ChatMoveTarget
}

export interface BroadcastConfirm {
  readonly token: string
  readonly title: string
  readonly text: string
  readonly targets: readonly { readonly id: string; readonly kind: Tile["kind"]; readonly label: string }[]
  readonly confirmLabel?: string
  /** It deletes something. */
  readonly danger?: boolean
  /** The chat whose agent asks; the Assistant's when it is missing. Stopping it means no. */
  readonly chatId?: string
}

/** One stop of the guided tour, staged by the welcome conversation. */
export interface TourStop {
  readonly id: string
  readonly headline: string
  readonly story: string
}

export interface IntroTour {
  readonly stops: readonly TourStop[]
  readonly idx: number
  /** Handed to the sign-in stage when the tour ends. */
  readonly closing: string
}

/** Where chat sync stands with the account's server. */
export interface ChatSyncCursor {
  /** The highest change number of the server that is applied here. */
  readonly cursor: number
  /** Chat id to the `updatedAt` of the copy that the server has. */
  readonly pushed: Readonly<Record<string, number>>
  /** Chat id to the `updatedAt` of the copy that the server refused. */
  readonly rejected: Readonly<Record<string, number>>
  /** Chat id to when it was deleted here, until the server knows. */
  readonly deleted?: Readonly<Record<string, number>>
  /** The account that all this is about. */
  readonly accountId?: string
  /** What `deleted` still held when an account was left, by the account. Its server learns of it when it is back. */
  readonly deletedBefore?: Readonly<Record<string, Readonly<Record<string, number>>>>
}

/** What somebody has typed into a form and not saved. It outlives the form, its screen and the page. */
export interface Unsaved<Form extends object = object> {
  /** What the form was filled with before. */
  readonly from: Form
  readonly now: Form
  /** The saved record may change at any moment, and then holds these edits. */
  readonly isSaving?: boolean
}

/** The part of the workspace that is saved beside the chats. */
export interface AppStateMeta {
  readonly projects: readonly Project[]
  readonly activeProjectId: string
  readonly activeChatId: string
  readonly drafts: Readonly<Record<string, string>>
  readonly unsaved?: Readonly<Record<string, Unsaved>>
  readonly lastChatConfig: LastChatConfig
  readonly events: readonly ActivityEvent[]
  readonly chatSync: ChatSyncCursor
  readonly chatOrder: readonly string[]
  /** Projects that were deleted while their chats were still being read. Those go at the next start. */
  readonly removedProjectIds?: readonly string[]
}

export interface AppStatePatch {
  readonly meta?: AppStateMeta
  readonly chats?: Readonly<Record<string, Chat>>
  /** What has changed in chats that the host has already, by their ids. */
  readonly changed?: Readonly<Record<string, ChatChange>>
  readonly removed?: readonly string[]
  /** `chats` holds every chat, so that the host removes all others. */
  readonly full?: boolean
  /** The latest news that the page has taken in. */
  readonly heard?: number
  /** The texts of the messages that wait in this window to be sent, by their chats. */
  readonly waiting?: Readonly<Record<string, string>>
}

/** What other windows on the same folder have written since this one last heard of them. */
export interface WorkspaceNews {
  readonly mark: number
  readonly chats: Readonly<Record<string, Chat>>
  /** What they have changed in chats that this window knows, by their ids. */
  readonly changed: Readonly<Record<string, ChatChange>>
  readonly removed: readonly string[]
  /** Nobody has deleted these chats, but their files are gone: this window has to save them again. */
  readonly lost: readonly string[]
  /** Comes with the last portion. */
  readonly meta?: AppStateMeta
}

/** What the host has saved. Nothing in it is checked yet: it may come from an older version. */
export type SavedAppState = Partial<AppStateMeta> & {
  readonly chats: Readonly<Record<string, Chat>>
  /** False for the single file of older versions: the first save must be whole. */
  readonly split: boolean
  /** Chats that are known but could not be read this time. They must not count as deleted. */
  readonly unreadable?: readonly string[]
  /** Chats that are still to be asked for, the most needed first. With them comes `chatOrder`. */
  readonly coming?: readonly string[]
  readonly growing?: GrowingAnswers
}

/** The ids of answers that other windows on this folder are writing. All others that are unfinished were cut off. */
type GrowingAnswers = readonly string[]

/** A portion of the chats that were still to come. */
export interface SavedChats {
  readonly chats: Readonly<Record<string, Chat>>
  /** Their files could not be read. An older copy of such a chat may stand in `chats`. */
  readonly unreadable: readonly string[]
  readonly growing?: GrowingAnswers
}
