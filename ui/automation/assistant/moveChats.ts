import { countOf } from "../../../common/countOf.ts"
import { namesApart } from "../../../common/findNamed.ts"
import type { Chat } from "../../../common/records/chat.ts"
import type { Project, TerminalSession } from "../../../common/records/workspace.ts"
import { list, text, toolSchema } from "../../../common/tools/schema.ts"
import { inOneLine } from "../../../common/tools/visibleText.ts"
import { namedProjects } from "../../state/namedProjects.ts"
import { findChatPlacement } from "../../state/placement.ts"
import { type AppStore, useAppStore } from "../../state/store.ts"
import {
  type AssistantTool,
  quoted,
  requireConsent,
  resolveAll,
  textIn,
  textsIn,
  unlessEmpty,
} from "./assistantTool.ts"
import { findGroup, resolveChatRef, resolveProjectRef, resolveTerminalRef } from "./references.ts"

export const moveChats: AssistantTool = {
  schema: toolSchema(
    "move_chats",
    "File chats (and terminal panels) into a project and/or a group IN BATCH - one call moves many, so never loop one at a time. This is the sidebar move: it changes where a conversation LIVES, not its working folder (that is set_chat_config's `folder`). Pass `project` to move to another project, `group` to file under a group inside it, or both; the ids come from workspace_map. Moving a LINKED chat unlinks it from its partners - you are told which, and asked to confirm first.",
    {
      chats: list(text(), "Chat ids or exact titles to move."),
      terminals: list(text(), "Optional terminal panel ids or labels to move with them."),
      project: text("Destination project id or name. Omit to keep each item in the project it is already in."),
      group: text(
        'Destination group id or name inside that project, or "none" to file them at the project\'s top level (out of any group). Omit to leave grouping alone.',
      ),
    },
  ),
  async run(args, context) {
    const state = useAppStore.getState()
    const chats = resolveAll(textsIn(args, "chats"), (reference) => resolveChatRef(state, reference))
    const terminals = resolveAll(textsIn(args, "terminals"), (reference) => resolveTerminalRef(state, reference))
    if (chats.found.length + terminals.found.length === 0) {
      throw new Error("Nothing to move. Pass chat ids or titles (get them from workspace_map or search_conversations).")
    }
    const homes = [
      ...chats.found.map((chat) => chatPlace(state, chat).projectId),
      ...terminals.found.map(({ projectId }) => projectId),
    ]
    const destination = readDestination(state, textIn(args, "project"), textIn(args, "group"), homes)
    const moves = [
      ...chats.found.map((chat) => chatMove(state, chat, destination)),
      ...terminals.found.map((terminal) => terminalMove(terminal, destination)),
    ].filter(({ from, to }) => from.projectId !== to.projectId || from.groupId !== to.groupId)
    if (moves.length === 0) {
      return { moved: 0, note: "They are already where you asked to put them - nothing to do." }
    }

    const linked = moves.filter(({ links }) => links.length > 0)
    const unlinks = linked.length > 0 ? ` This UNLINKS ${linked.length} of them from the chats they are wired to.` : ""
    const count = countOf(moves.length, "item")
    const question = {
      title: "Move to another folder",
      text: `Move ${count} to ${inOneLine(destination.name)}: ${quoted(moves.map(({ name }) => name))}.${unlinks}`,
      confirmLabel: `Move ${count}`,
    }
    await requireConsent(context, linked.length > 0 ? "destructive" : "write", question, "The user declined the move.")

    for (const move of moves) carryOut(move)
    context.pushCard({ type: "map" })
    return {
      moved: moves.length,
      destination: destination.name,
      items: moves.map(({ id, kind, name }) => ({ id, kind, name })),
      unlinked: unlessEmpty(linked.map(({ name }) => name)),
      not_found: unlessEmpty([...chats.missing, ...terminals.missing]),
      note: "The workspace-map card in your dock now shows the new arrangement.",
    }
  },
}

interface Place {
  readonly projectId: string
  readonly groupId: string | null
}

interface Destination {
  readonly name: string
  /** Where an item goes that lies here now. */
  readonly placeFor: (now: Place) => Place
}

/** `homes` are the projects in which the items lie now. */
function readDestination(
  state: AppStore,
  projectName: string,
  groupName: string,
  homes: readonly string[],
): Destination {
  if (!projectName && !groupName) {
    throw new Error("Pass `project`, `group`, or both - otherwise there is nowhere to move them to.")
  }
  const project = projectName ? resolveProjectRef(state, projectName) : undefined
  if (projectName && !project) {
    throw new Error(`No project matches "${projectName}". Call workspace_map for ids.`)
  }
  const nameOf = (one: Project) => namesApart(namedProjects(state), [one])
  if (groupName.toLowerCase() === "none") {
    return {
      name: project ? `${nameOf(project)} (top level)` : "the top level of their own projects",
      placeFor: ({ projectId }) => ({ projectId: project?.id ?? projectId, groupId: null }),
    }
  }
  if (project && !groupName) {
    return {
      name: nameOf(project),
      placeFor: (now) => (now.projectId === project.id ? now : { projectId: project.id, groupId: null }),
    }
  }
  // The chats of two projects go into the group of this name that each project has.
  const groupFor = (home: string) => {
    const place = findGroup(state, groupName, project?.id, home)
    if (place) return place
    const where = project ? ` in "${project.name}"` : ""
    throw new Error(
      `No group matches "${groupName}"${where}. Call workspace_map for the groups, or create one with manage_groups.`,
    )
  }
  const names = homes.map(groupFor).map((place) => `${nameOf(place.project)} › "${place.group.name}"`)
  return {
    name: [...new Set(names)].join(", "),
    placeFor({ projectId }) {
      const place = groupFor(projectId)
      return { projectId: place.project.id, groupId: place.group.id }
    },
  }
}

interface Move {
  readonly id: string
  readonly kind: "chat" | "terminal"
  readonly name: string
  readonly from: Place
  readonly to: Place
  /** The chats that it is wired to. */
  readonly links: readonly string[]
}

const chatPlace = ({ projects }: AppStore, { id, projectId }: Chat): Place =>
  findChatPlacement(projects, id) ?? { projectId, groupId: null }

function chatMove(state: AppStore, chat: Chat, { placeFor }: Destination): Move {
  const { id, title, linkedChatIds = [] } = chat
  const from = chatPlace(state, chat)
  return {
    id,
    kind: "chat",
    name: title,
    from,
    to: placeFor(from),
    links: linkedChatIds.filter((other) => state.chats[other]),
  }
}

function terminalMove({ id, label, projectId, groupId }: TerminalSession, { placeFor }: Destination): Move {
  const from = { projectId, groupId }
  return { id, kind: "terminal", name: label, from, to: placeFor(from), links: [] }
}

function carryOut({ id, kind, name, to, links }: Move): void {
  const { chats, terminals, projects, unlinkChats, moveChatTo, moveTerminalTo, logEvent } = useAppStore.getState()
  if (kind === "terminal") {
    if (terminals[id]) moveTerminalTo(id, to)
    return
  }
  if (!chats[id]) return
  for (const other of links) unlinkChats(id, other)
  moveChatTo(id, to)
  const project = projects.find((known) => known.id === to.projectId)?.name ?? "another project"
  logEvent("chat_moved", `Moved "${name}" to ${project}`, id)
}
