import type { UiState } from "../../../common/records/settings.ts"
import type { NavTab } from "../../../common/records/workspace.ts"
import { orgDisabledTabs } from "../../models/orgPolicy.ts"
import { cloudIdOf, isOfOthers } from "../cloud/cloudMirrors.ts"
import type { Slice } from "../slice.ts"

export interface NavigationActions {
  setNav: (tab: NavTab) => void
  toggleCommandPalette: (open?: boolean) => void
  toggleShortcuts: (open?: boolean) => void
  togglePlaybookCreator: (open?: boolean) => void
  openConnectSettings: (engineId?: string | null) => void
  /** Where the key of a model provider is added. */
  openModelSettings: () => void
  openTeamSettings: () => void
  openFriendSettings: () => void
  openLibraryDoc: (docId: string) => void
  /** In the panel of the active chat: the newest one, unless it is said which. */
  openArtifact: (artifactId?: string) => void
  closeArtifacts: () => void
  selectProject: (projectId: string) => void
  setActiveWorkflow: (workflowId: string) => void
  setActiveRoutine: (routineId: string) => void
}

export const navigationActions: Slice<NavigationActions> = (set, get) => {
  const flip = (flag: "commandPaletteOpen" | "shortcutsOpen" | "playbookCreatorOpen") => (open?: boolean) =>
    set(({ ui }) => ({ ui: { ...ui, [flag]: open ?? !ui[flag] } }))
  const openSettings = (pendingSettingsTab: string, changes: Partial<UiState> = {}) =>
    set(({ ui }) => ({ nav: "settings", ui: { ...ui, ...changes, pendingSettingsTab } }))

  return {
    setNav: (tab) =>
      set(({ account, ui }) => {
        if (orgDisabledTabs(account).has(tab)) return {}
        // The Assistant may lie over the very tab that is asked for.
        return ui.assistantFullscreen ? { nav: tab, ui: { ...ui, assistantFullscreen: false } } : { nav: tab }
      }),
    toggleCommandPalette: flip("commandPaletteOpen"),
    toggleShortcuts: flip("shortcutsOpen"),
    togglePlaybookCreator: flip("playbookCreatorOpen"),
    openConnectSettings: (engineId) => openSettings("connect", { connectFocusEngine: engineId ?? null }),
    openModelSettings: () => openSettings("connect", { pendingConnectionsTab: "models" }),
    openTeamSettings: () => openSettings("organization"),
    openFriendSettings: () => openSettings("friends"),
    openLibraryDoc: (docId) =>
      set((state) => {
        // What others share is opened in the cloud, never by the file that mirrors it here.
        const shared = isOfOthers(docId, state.ui) && cloudIdOf(docId, state)
        return { nav: "library", ui: { ...state.ui, pendingLibraryDocId: shared || docId } }
      }),
    openArtifact: (artifactId) =>
      get().patchUI({
        ...(artifactId && { activeArtifactId: artifactId }),
        artifactPanelOpen: true,
        coveredChatId: get().activeChatId,
      }),
    closeArtifacts: () => get().patchUI({ artifactPanelOpen: false, coveredChatId: null }),
    selectProject: (projectId) => set({ activeProjectId: projectId }),
    setActiveWorkflow: (workflowId) => set({ activeWorkflowId: workflowId }),
    setActiveRoutine: (routineId) => set({ activeRoutineId: routineId }),
  }
}
