import type { NavTab } from "../../../common/records/workspace.ts"
import type { Slice } from "../slice.ts"

export interface NavigationActions {
  setNav: (tab: NavTab) => void
  toggleCommandPalette: (open?: boolean) => void
  toggleShortcuts: (open?: boolean) => void
  togglePlaybookCreator: (open?: boolean) => void
  openConnectSettings: (engineId?: string | null) => void
  openTeamSettings: () => void
  openFriendSettings: () => void
  openLibraryDoc: (docId: string) => void
  openArtifact: (artifactId: string) => void
  selectProject: (projectId: string) => void
  setActiveWorkflow: (workflowId: string) => void
  setActiveRoutine: (routineId: string) => void
}

export const navigationActions: Slice<NavigationActions> = () => ({}) as NavigationActions
