import type { Account, AuthState, CollabPerson, Organization } from "../../common/records/account.ts"
import type { PlaybookEntry, Routine, Workflow, WorkflowSchedule } from "../../common/records/automation.ts"
import type { Chat, QueuedMessage, VideoMark } from "../../common/records/chat.ts"
import type { CollabDocument } from "../../common/records/cloudDocuments.ts"
import type { McpServerStatus, ProviderGroupEntry } from "../../common/records/credentials.ts"
import type { DashboardTemplate, LibraryEntry } from "../../common/records/library.ts"
import type { StandIns } from "../../common/records/localServer.ts"
import type { CloudNotes, MemoryConfig, MemoryEdge, MemoryNote, MemoryVault } from "../../common/records/memory.ts"
import type { ModelInfo } from "../../common/records/models.ts"
import type { ImprovementReport, PersonalModelRecord } from "../../common/records/personalModel.ts"
import type { ServerOffers } from "../../common/records/serverOffers.ts"
import { defaultSettings, defaultUi, type Settings, type UiState } from "../../common/records/settings.ts"
import type {
  ActivityEvent,
  IntroTour,
  LastChatConfig,
  NavTab,
  PendingChatMove,
  Project,
  TerminalSession,
  Toast,
  Unsaved,
} from "../../common/records/workspace.ts"
import { featuredModels } from "../models/featuredModels.ts"
import { type AppSlashCommand, appSlashCommands } from "./appSlashCommands.ts"
import { builtinSkills } from "./builtinSkills.ts"
import { type CliSetupState, initialCliSetup } from "./cliSetup.ts"
import { DEFAULT_MODEL_ID } from "./defaultModel.ts"

type ById<Value> = Readonly<Record<string, Value>>

/**
 * All that the page holds of the workspace. Records are replaced, never changed in place, and what a change does not
 * concern keeps its identity: views, saving and sync find changes by comparing references.
 */
export interface WorkspaceState {
  readonly nav: NavTab
  readonly projects: readonly Project[]
  readonly chats: ById<Chat>
  readonly terminals: ById<TerminalSession>
  /** "" for none, as `activeChatId`. */
  readonly activeProjectId: string
  readonly activeChatId: string

  readonly models: readonly ModelInfo[]
  readonly orAllModels: readonly ModelInfo[]
  readonly byoModels: readonly ModelInfo[]
  /** The saved keys that run models, also those whose providers have listed none. */
  readonly providerGroups: readonly ProviderGroupEntry[]
  /** Null until the account's server has said. */
  readonly serverHasModels: boolean | null
  readonly serverOffers: ServerOffers
  readonly standIns: StandIns | null
  /** The models that the server trains for the user, by the ids of their rows. */
  readonly vrel: ById<PersonalModelRecord>
  /** What their latest improvements brought, by family. */
  readonly vrelReports: ById<ImprovementReport>
  /** The one that the memory screen is to open, until it has. */
  readonly vrelToOpen: string | null

  readonly account: Account | null
  readonly auth: AuthState
  readonly orgs: readonly Organization[]
  readonly orgsLoaded: boolean
  /** Why the server could not list them. They are then those from before. */
  readonly orgsProblem: string
  readonly friends: readonly (CollabPerson & { readonly since: string })[]
  readonly friendsLoaded: boolean

  readonly slashCommands: readonly AppSlashCommand[]
  readonly playbooks: readonly PlaybookEntry[]
  readonly library: readonly LibraryEntry[]
  readonly templates: readonly DashboardTemplate[]
  readonly cloudDocs: readonly CollabDocument[]
  readonly cloudNotes: CloudNotes

  readonly workflows: readonly Workflow[]
  readonly workflowsLoaded: boolean
  readonly workflowSchedules: ById<WorkflowSchedule>
  readonly activeWorkflowId: string
  readonly routines: readonly Routine[]
  readonly routinesLoaded: boolean
  readonly activeRoutineId: string

  readonly memoryNotes: readonly MemoryNote[]
  readonly memoryEdges: readonly MemoryEdge[]
  readonly memoryConfig: MemoryConfig | null
  readonly memoryVaults: readonly MemoryVault[]

  readonly settings: Settings
  readonly ui: UiState

  // By chat id.
  /** True while the chat answers. */
  readonly streaming: ById<boolean>
  /** When a model provider that is away is asked again. */
  readonly awaited: ById<number>
  readonly queued: ById<readonly QueuedMessage[]>
  readonly drafts: ById<string>
  readonly replyQuotes: ById<string>
  readonly videoMarks: ById<VideoMark>
  readonly summarizing: ById<boolean>
  /** By the key of the pair of linked chats: when the consult began. */
  readonly consulting: ById<number>

  /** What is typed into forms, by their keys; the latest last. */
  readonly unsaved: ById<Unsaved>

  readonly linkingFrom: string | null
  readonly pendingChatMove: PendingChatMove | null
  /** Saved chats that the start has not brought into `chats` yet. */
  readonly comingChatIds: readonly string[]
  /** Projects that were deleted since the start. Their chats that are still to come go with them. */
  readonly removedProjectIds: readonly string[]
  readonly lastChatConfig: LastChatConfig
  /** Newest first. */
  readonly recentChatIds: readonly string[]
  /** Newest first. */
  readonly events: readonly ActivityEvent[]

  /** Goes up whenever the model menu of a command-line engine changes. */
  readonly cliCatalogTick: number
  readonly claudeFastMode: boolean
  readonly cliSetup: ById<CliSetupState>
  readonly pmrMcpServers: readonly McpServerStatus[]
  readonly connectorStatus: ById<boolean>

  readonly introActive: boolean
  readonly introTour: IntroTour | null
  readonly introStage: "flow" | "signin"
  readonly introClosing: string
  /** Oldest first. */
  readonly toasts: readonly Toast[]
}

export function firstState(): WorkspaceState {
  return {
    nav: "sessions",
    projects: [],
    chats: {},
    terminals: {},
    activeProjectId: "",
    activeChatId: "",
    models: featuredModels,
    orAllModels: [],
    byoModels: [],
    providerGroups: [],
    serverHasModels: null,
    // What the server on this computer has, until it has answered.
    serverOffers: { google: false, sso: false, mail: false, billing: false, otherComputers: false, alwaysOn: false },
    standIns: null,
    vrel: {},
    vrelReports: {},
    vrelToOpen: null,
    account: null,
    auth: { status: "unknown", error: null, busy: false },
    orgs: [],
    orgsLoaded: false,
    orgsProblem: "",
    friends: [],
    friendsLoaded: false,
    slashCommands: appSlashCommands,
    playbooks: builtinSkills,
    library: [],
    templates: [],
    cloudDocs: [],
    cloudNotes: {},
    workflows: [],
    workflowsLoaded: false,
    workflowSchedules: {},
    activeWorkflowId: "",
    routines: [],
    routinesLoaded: false,
    activeRoutineId: "",
    memoryNotes: [],
    memoryEdges: [],
    memoryConfig: null,
    memoryVaults: [],
    settings: defaultSettings,
    ui: defaultUi,
    streaming: {},
    awaited: {},
    queued: {},
    drafts: {},
    replyQuotes: {},
    videoMarks: {},
    summarizing: {},
    consulting: {},
    unsaved: {},
    linkingFrom: null,
    pendingChatMove: null,
    comingChatIds: [],
    removedProjectIds: [],
    lastChatConfig: { model: DEFAULT_MODEL_ID },
    recentChatIds: [],
    events: [],
    cliCatalogTick: 0,
    claudeFastMode: false,
    cliSetup: initialCliSetup(),
    pmrMcpServers: [],
    connectorStatus: {},
    introActive: false,
    introTour: null,
    introStage: "flow",
    introClosing: "",
    toasts: [],
  }
}
