import { ArrowRight, GitFork, Link2, Map as MapIcon, MessageSquare } from "lucide-react"
import { type CSSProperties, useMemo } from "react"
import { countOf } from "../../../common/countOf.ts"
import type { Chat } from "../../../common/records/chat.ts"
import type { Project } from "../../../common/records/workspace.ts"
import { linkPairColor } from "../../kit/display/groupColors.ts"
import { SectionLabel, Spinner } from "../../kit/index.ts"
import type { ForkTreeRow } from "../../state/forkRows.ts"
import { linkedChatsOf } from "../../state/links.ts"
import { useAppStore } from "../../state/store.ts"
import { useChatsShallow } from "../../state/useChatsShallow.ts"
import { flattenForkTree } from "./forkTree.ts"
import { openChat } from "./openChat.ts"
import { WorkspaceCard } from "./WorkspaceCard.tsx"

const MAX_LINKS = 3

/** All chats with their forks and links, as they are now. */
export function WorkspaceMapCard() {
  const projects = useAppStore((state) => state.projects)
  const chats = useChatsShallow()
  const sections = useMemo(() => mapSections(projects, Object.values(chats)), [projects, chats])
  const workflowCount = useAppStore((state) => state.workflows.length)
  const documentCount = useAppStore((state) => state.library.length)
  const { setNav } = useAppStore.getState()
  return (
    <WorkspaceCard icon={<MapIcon className="i i14" />} title="Workspace map">
      {sections.length === 0 && <p>No chats yet.</p>}
      <div className="workspace-map">
        {sections.map(({ id, name, rows }) => (
          <section key={id}>
            <SectionLabel>{name}</SectionLabel>
            {rows.map((row) => (
              <MapRow key={row.chat.id} row={row} />
            ))}
          </section>
        ))}
      </div>
      <footer>
        <button type="button" className="link" onClick={() => setNav("workflows")}>
          {countOf(workflowCount, "workflow")}
        </button>
        <button type="button" className="link" onClick={() => setNav("library")}>
          {documentCount} in Library
        </button>
        <i className="grow" />
        <button type="button" className="link" onClick={() => setNav("forktree")}>
          Fork tree <ArrowRight className="i i12" />
        </button>
      </footer>
    </WorkspaceCard>
  )
}

function mapSections(projects: readonly Project[], chats: readonly Chat[]) {
  const listed = chats.filter(({ isAssistant, libraryDocId, archived }) => !isAssistant && !libraryDocId && !archived)
  const known = new Set(projects.map(({ id }) => id))
  const sections = [
    ...projects.map(({ id, name }) => ({ id, name, chats: listed.filter(({ projectId }) => projectId === id) })),
    { id: "", name: "No project", chats: listed.filter(({ projectId }) => !known.has(projectId)) },
  ]
  return sections.flatMap(({ id, name, chats }) =>
    chats.length > 0 ? [{ id, name, rows: flattenForkTree(chats) }] : [],
  )
}

function MapRow({ row: { chat, depth } }: { row: ForkTreeRow }) {
  const { id, title, unread } = chat
  const isAnswering = useAppStore((state) => state.streaming[id] === true)
  const isOpen = useAppStore((state) => state.ui.tiles.some((tile) => tile.id === id))
  const links = linkedChatsOf(chat, useAppStore.getState().chats).slice(0, MAX_LINKS)
  const indent: CSSProperties & Record<"--in", string> = { "--in": `${14 * depth}px` }
  const Icon = depth > 0 ? GitFork : MessageSquare
  return (
    <button type="button" className="row" style={indent} title={`Open “${title}”`} onClick={() => openChat(id)}>
      <Icon className="i i14" />
      <span>{title}</span>
      {isAnswering && <Spinner />}
      {unread && <i className="dot ok" title="Finished while you were away" />}
      {links.map((linked) => (
        <i key={linked.id} title={`Linked to “${linked.title}”`} style={{ color: linkPairColor(id, linked.id) }}>
          <Link2 className="i i12" />
        </i>
      ))}
      {isOpen && <small className="pill">open</small>}
    </button>
  )
}
