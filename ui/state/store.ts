import { create } from "zustand"
import { isBrowserBuild } from "../../common/features.ts"
import { type AccountActions, accountActions } from "./actions/account.ts"
import { type AssistantActions, assistantActions } from "./actions/assistant.ts"
import { type BackgroundActions, backgroundActions } from "./actions/background.ts"
import { type CardActions, cardActions } from "./actions/cards.ts"
import { type ChatSettingsActions, chatSettingsActions } from "./actions/chatSettings.ts"
import { type ChatActions, chatActions } from "./actions/chats.ts"
import { type CloudDocumentActions, cloudDocumentActions } from "./actions/cloudDocuments.ts"
import { type ComposerActions, composerActions } from "./actions/composer.ts"
import { type ConnectionActions, connectionActions } from "./actions/connections.ts"
import { type FolderActions, folderActions } from "./actions/folders.ts"
import { type ForkActions, forkActions } from "./actions/forks.ts"
import { type IntroActions, introActions } from "./actions/intro.ts"
import { type LibraryActions, libraryActions } from "./actions/library.ts"
import { type MemoryActions, memoryActions } from "./actions/memory.ts"
import { type ModelListActions, modelListActions } from "./actions/modelLists.ts"
import { type NavigationActions, navigationActions } from "./actions/navigation.ts"
import { type NoticeActions, noticeActions } from "./actions/notices.ts"
import { type PanelActions, panelActions } from "./actions/panels.ts"
import { type PersonalModelActions, personalModelActions } from "./actions/personalModels.ts"
import { type ProjectActions, projectActions } from "./actions/projects.ts"
import { type RoutineActions, routineActions } from "./actions/routines.ts"
import { type SendingActions, sendingActions } from "./actions/sending.ts"
import { type SettingsActions, settingsActions } from "./actions/settings.ts"
import { type SharedChatActions, sharedChatActions } from "./actions/sharedChats.ts"
import { type SummaryActions, summaryActions } from "./actions/summaries.ts"
import { type TeamActions, teamActions } from "./actions/teams.ts"
import { type TerminalActions, terminalActions } from "./actions/terminals.ts"
import { type UnsavedActions, unsavedActions } from "./actions/unsaved.ts"
import { type WorkflowActions, workflowActions } from "./actions/workflows.ts"
import type { GetState, SetState } from "./slice.ts"
import { followSight } from "./turns.ts"
import { watchStore } from "./watchStore.ts"
import { firstState, type WorkspaceState } from "./workspaceState.ts"

export type AppStore = WorkspaceState &
  AccountActions &
  AssistantActions &
  BackgroundActions &
  CardActions &
  ChatSettingsActions &
  ChatActions &
  CloudDocumentActions &
  ComposerActions &
  ConnectionActions &
  FolderActions &
  ForkActions &
  IntroActions &
  LibraryActions &
  MemoryActions &
  ModelListActions &
  NavigationActions &
  NoticeActions &
  PanelActions &
  PersonalModelActions &
  ProjectActions &
  RoutineActions &
  SendingActions &
  SettingsActions &
  SharedChatActions &
  SummaryActions &
  TeamActions &
  TerminalActions &
  UnsavedActions &
  WorkflowActions

/** The page's one store. Views select the smallest piece they draw; everybody changes it through its actions. */
export const useAppStore = create<AppStore>()((set, get) => defineAppStore(set, get))

useAppStore.subscribe(watchStore)
useAppStore.subscribe((state, before) => followSight(state, before, useAppStore.setState))

declare global {
  interface Window {
    /** For the tests that drive the running application. */
    __pmrStore?: typeof useAppStore
  }
}
if (!isBrowserBuild && typeof window !== "undefined") window.__pmrStore = useAppStore

function defineAppStore(set: SetState, get: GetState): AppStore {
  return {
    ...firstState(),
    ...accountActions(set, get),
    ...assistantActions(set, get),
    ...backgroundActions(set, get),
    ...cardActions(set, get),
    ...chatSettingsActions(set, get),
    ...chatActions(set, get),
    ...cloudDocumentActions(set, get),
    ...composerActions(set, get),
    ...connectionActions(set, get),
    ...folderActions(set, get),
    ...forkActions(set, get),
    ...introActions(set, get),
    ...libraryActions(set, get),
    ...memoryActions(set, get),
    ...modelListActions(set, get),
    ...navigationActions(set, get),
    ...noticeActions(set, get),
    ...panelActions(set, get),
    ...personalModelActions(set, get),
    ...projectActions(set, get),
    ...routineActions(set, get),
    ...sendingActions(set, get),
    ...settingsActions(set, get),
    ...sharedChatActions(set, get),
    ...summaryActions(set, get),
    ...teamActions(set, get),
    ...terminalActions(set, get),
    ...unsavedActions(set, get),
    ...workflowActions(set, get),
  }
}
