import type { GroupColor } from "../../../common/records/workspace.ts"
import type { Slice } from "../slice.ts"

export interface ProjectActions {
  createProject: (name: string, path?: string) => string
  renameProject: (projectId: string, name: string) => void
  setProjectPath: (projectId: string, path: string) => void
  pickProjectFolder: () => Promise<void>
  toggleProjectCollapsed: (projectId: string) => void
  deleteProject: (projectId: string) => void
  createGroup: (projectId: string, name: string) => string
  renameGroup: (projectId: string, groupId: string, name: string) => void
  setGroupColor: (projectId: string, groupId: string, color: GroupColor) => void
  toggleGroupCollapsed: (projectId: string, groupId: string) => void
  deleteGroup: (projectId: string, groupId: string) => void
}

export const projectActions: Slice<ProjectActions> = () => ({}) as ProjectActions
