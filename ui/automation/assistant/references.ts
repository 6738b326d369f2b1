import type { Chat } from "../../../common/records/chat.ts"
import type { LibraryEntry } from "../../../common/records/library.ts"
import type { ChatGroup, Project } from "../../../common/records/workspace.ts"
import { searchFor, searchForm } from "../../../common/searchFor.ts"
import type { WorkspaceState } from "../../state/workspaceState.ts"

// Models name things by their id, by their title, or nearly so. Each of these answers nothing for a name that fits
// nothing, and for a part of a name that fits several.

interface Named {
  readonly id: string
  readonly name: string
}

const isEqual = (a: string, b: string) => searchForm(a) === searchForm(b)
const holds = (text: string, part: string) => searchFor(part)(text)

function only<Item>(items: readonly Item[]): Item | undefined {
  return items.length === 1 ? items[0] : undefined
}

function findNamed<Item extends Named>(items: readonly Item[], reference: string, partly = false): Item | undefined {
  const wanted = reference.trim()
  if (!wanted) return undefined
  return (
    items.find(({ id }) => id === wanted) ??
    items.find(({ name }) => name === wanted) ??
    items.find(({ name }) => isEqual(name, wanted)) ??
    (partly ? only(items.filter(({ name }) => holds(name, wanted))) : undefined)
  )
}

/** The user's own conversations: neither the Assistant's nor those docked beside a document. */
export const isWorkspaceChat = (chat: Chat): boolean => !chat.isAssistant && !chat.libraryDocId

export const workspaceChats = ({ chats }: Pick<WorkspaceState, "chats">, withArchived: boolean): readonly Chat[] =>
  Object.values(chats).filter((chat) => isWorkspaceChat(chat) && (withArchived || !chat.archived))

export const liveChatsByRecency = (state: Pick<WorkspaceState, "chats">): readonly Chat[] =>
  workspaceChats(state, false).toSorted((a, b) => b.updatedAt - a.updatedAt)

export function resolveChatRef(state: Pick<WorkspaceState, "chats">, reference: string): Chat | undefined {
  const named = workspaceChats(state, true).map((chat) => ({ id: chat.id, name: chat.title, chat }))
  return findNamed(named, reference)?.chat
}

export const resolveProjectRef = (
  { projects }: Pick<WorkspaceState, "projects">,
  reference: string,
): Project | undefined => findNamed(projects, reference, true)

/** Of the project, or of any when none is named. */
export function findGroup(
  state: Pick<WorkspaceState, "projects">,
  reference: string,
  projectReference = "",
): { readonly project: Project; readonly group: ChatGroup } | undefined {
  const project = resolveProjectRef(state, projectReference)
  const searched = projectReference.trim() ? (project ? [project] : []) : state.projects
  const groups = searched.flatMap((home) => home.groups.map((group) => ({ ...group, home, group })))
  const found = findNamed(groups, reference, true)
  return found && { project: found.home, group: found.group }
}

export function resolveTerminalRef({ terminals }: Pick<WorkspaceState, "terminals">, reference: string) {
  const named = Object.values(terminals).map((terminal) => ({ id: terminal.id, name: terminal.label, terminal }))
  return findNamed(named, reference)?.terminal
}

export function resolveLibraryDocRef(
  { library }: Pick<WorkspaceState, "library">,
  reference: string,
): LibraryEntry | undefined {
  const wanted = reference.trim()
  if (!wanted) return undefined
  return (
    library.find(({ id }) => isEqual(id, wanted)) ??
    library.find(({ title }) => isEqual(title, wanted)) ??
    only(library.filter(({ title }) => holds(title, wanted)))
  )
}

export const resolveVaultRef = ({ memoryVaults }: Pick<WorkspaceState, "memoryVaults">, reference: string) =>
  findNamed(memoryVaults, reference)

/** Answers the model's id. A routing slug that no list knows is taken as it is. */
export function resolveModelRef(
  { models, orAllModels }: Pick<WorkspaceState, "models" | "orAllModels">,
  reference: string,
): string | undefined {
  const wanted = reference.trim()
  if (!wanted) return undefined
  const all = [...models, ...orAllModels]
  const found =
    all.find(({ id }) => id === wanted) ??
    all.find(({ orSlug }) => orSlug === wanted) ??
    all.find(({ name }) => isEqual(name, wanted))
  return found?.id ?? (wanted.includes("/") ? wanted : undefined)
}
