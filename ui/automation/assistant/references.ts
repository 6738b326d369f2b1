import { findNamed, type NamedThings, whatTellsApart } from "../../../common/findNamed.ts"
import { localMinute } from "../../../common/localIsoTime.ts"
import { plainName } from "../../../common/models/fittingModel.ts"
import type { Chat } from "../../../common/records/chat.ts"
import type { LibraryEntry } from "../../../common/records/library.ts"
import type { MemoryVault } from "../../../common/records/memory.ts"
import type { ChatGroup, Project, TerminalSession } from "../../../common/records/workspace.ts"
import { searchForm } from "../../../common/searchFor.ts"
import { hostedCatalog } from "../../models/hostedCatalog.ts"
import { menuModels } from "../../models/modelGroups.ts"
import { namedLibraryDocs } from "../../state/namedDocuments.ts"
import { namedProjects, projectOptions } from "../../state/namedProjects.ts"
import type { WorkspaceState } from "../../state/workspaceState.ts"

// Models name things by their id, by their title, or nearly so. Each of these answers nothing for a name that fits
// nothing, and throws what the model is told for one that fits several.

const isEqual = (a: string, b: string) => searchForm(a) === searchForm(b)

/** The user's own conversations: neither the Assistant's nor those docked beside a document. */
export const isWorkspaceChat = (chat: Chat): boolean => !chat.isAssistant && !chat.libraryDocId

export const workspaceChats = ({ chats }: Pick<WorkspaceState, "chats">, withArchived: boolean): readonly Chat[] =>
  Object.values(chats).filter((chat) => isWorkspaceChat(chat) && (withArchived || !chat.archived))

export const liveChatsByRecency = (state: Pick<WorkspaceState, "chats">): readonly Chat[] =>
  workspaceChats(state, false).toSorted((a, b) => b.updatedAt - a.updatedAt)

type Chats = Pick<WorkspaceState, "chats" | "projects">

export function namedChats(state: Chats): NamedThings<Chat> {
  const projects = projectOptions(state.projects)
  return {
    kind: "chat",
    items: workspaceChats(state, true).toSorted((a, b) => b.updatedAt - a.updatedAt),
    nameOf: ({ title }) => title,
    // Hundreds of chats may have one title, and a list of them has to stay short enough to be read whole.
    apart({ projectId, archived, updatedAt }) {
      const project = projects.find(({ value }) => value === projectId)
      const place = project && `in "${project.label}"${project.hint ? ` (${project.hint})` : ""}, `
      return `${archived ? "archived, " : ""}${place ?? ""}last used ${localMinute(updatedAt)}`
    },
    isAside: ({ archived }) => archived === true,
  }
}

/** For lists, from which the model takes an id: what tells a chat from others with its title. */
export const chatsApart = (state: Chats): ((chat: Chat) => string | undefined) =>
  whatTellsApart({ ...namedChats(state), isAside: () => false })

/** Among several chats of one name, those are meant for which `isMeant` holds, or those that aren't archived. */
export const resolveChatRef = (state: Chats, reference: string, isMeant?: (chat: Chat) => boolean): Chat | undefined =>
  findNamed(namedChats(state), reference, isMeant && { isMeant })

const placeOf = ({ name, path }: Project) => (path ? `"${name}" (${path})` : `"${name}"`)

export const resolveProjectRef = (state: Chats, reference: string): Project | undefined =>
  findNamed(namedProjects(state), reference, { partly: true })

export interface GroupPlace {
  readonly project: Project
  readonly group: ChatGroup
}

/** Of the project, or of any when none is named: then one in the project `homeId` is meant before others. */
export function findGroup(
  state: Chats,
  reference: string,
  projectReference = "",
  homeId?: string,
): GroupPlace | undefined {
  const project = resolveProjectRef(state, projectReference)
  const searched = projectReference.trim() ? (project ? [project] : []) : state.projects
  const groups = searched.flatMap((home) => home.groups.map((group) => ({ id: group.id, project: home, group })))
  return findNamed(
    {
      kind: "group",
      items: groups,
      nameOf: ({ group }) => group.name,
      apart: (place) => `in the project ${placeOf(place.project)}`,
    },
    reference,
    { partly: true, isMeant: (place) => place.project.id === homeId },
  )
}

export const resolveTerminalRef = (
  { terminals }: Pick<WorkspaceState, "terminals">,
  reference: string,
): TerminalSession | undefined =>
  findNamed(
    {
      kind: "terminal",
      items: Object.values(terminals),
      nameOf: ({ label }) => label,
      apart: ({ cwd, createdAt }) => `in ${cwd || "no folder"}, opened ${localMinute(createdAt)}`,
    },
    reference,
  )

export const resolveLibraryDocRef = (
  { library }: Pick<WorkspaceState, "library">,
  reference: string,
): LibraryEntry | undefined =>
  library.find(({ id }) => isEqual(id, reference.trim())) ??
  findNamed(namedLibraryDocs(library), reference, { partly: true })

export const resolveVaultRef = (
  { memoryVaults }: Pick<WorkspaceState, "memoryVaults">,
  reference: string,
): MemoryVault | undefined =>
  findNamed(
    { kind: "vault", items: memoryVaults, nameOf: ({ name }) => name, apart: ({ path }) => `folder ${path}` },
    reference,
  )

/** What it takes to know which models there are. */
export type ModelState = Pick<WorkspaceState, "account" | "byoModels" | "models" | "orAllModels" | "standIns">

/** Answers the model's id. A routing slug that no list knows is taken as it is. */
export function resolveModelRef(state: ModelState, reference: string): string | undefined {
  const wanted = reference.trim()
  if (!wanted) return undefined
  const { byoModels, models, orAllModels } = state
  const all = [...byoModels, ...menuModels(state), ...models, ...orAllModels, ...hostedCatalog]
  // Providers name a model in other signs than people do: gpt-4o, GPT 4o.
  const plain = plainName(wanted.replaceAll(" ", "-"))
  const found =
    all.find(({ id }) => id === wanted) ??
    all.find(({ orSlug }) => orSlug === wanted) ??
    all.find(({ name }) => isEqual(name, wanted)) ??
    (wanted.includes("/")
      ? undefined
      : all.find(({ id, orSlug, byo }) => plainName(byo?.modelId ?? orSlug ?? id) === plain))
  return found?.id ?? (wanted.includes("/") ? wanted : undefined)
}
