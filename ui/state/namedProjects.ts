import type { NamedThings } from "../../common/findNamed.ts"
import { localMinute } from "../../common/localIsoTime.ts"
import type { Project } from "../../common/records/workspace.ts"
import type { WorkspaceState } from "./workspaceState.ts"

export const namedProjects = ({
  projects,
  chats,
}: Pick<WorkspaceState, "chats" | "projects">): NamedThings<Project> => ({
  kind: "project",
  items: projects,
  nameOf: ({ name }) => name,
  apart({ id, path }) {
    const used = Object.values(chats).flatMap((chat) => (chat.projectId === id ? chat.updatedAt : []))
    const lastUse = used.length > 0 ? `last used ${localMinute(Math.max(...used))}` : "no chats"
    return `${path ? `folder ${path}` : "no folder"}, ${lastUse}`
  },
})
