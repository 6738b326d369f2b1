import { type NamedThings, whatTellsApart } from "../../common/findNamed.ts"
import { folderApart } from "../../common/folderApart.ts"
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

/** To choose from in a menu, where two of one name are told apart by their folders. */
export function projectOptions(projects: readonly Project[]) {
  const folderOf = whatTellsApart({
    kind: "project",
    items: projects,
    nameOf: ({ name }) => name,
    apart({ id, path }) {
      const others = projects.flatMap((other) => (other.id === id ? [] : other.path))
      return path ? folderApart(path, others) : "No folder"
    },
  })
  return projects.map((project) => ({ value: project.id, label: project.name || "Project", hint: folderOf(project) }))
}
