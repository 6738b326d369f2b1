import { searchFor } from "../../../common/searchFor.ts"
import "./forktree.css"
import { AnimatePresence, m } from "framer-motion"
import { GitFork, PanelRight } from "lucide-react"
import { useCallback, useDeferredValue, useMemo, useState } from "react"
import { countOf } from "../../../common/countOf.ts"
import type { Chat } from "../../../common/records/chat.ts"
import { Button, cx, EmptyState, IconButton, PANEL_EASE, SearchField, SelectField } from "../../kit/index.ts"
import { firstUserMessageText } from "../../state/chatText.ts"
import { drawnParent } from "../../state/forkRows.ts"
import { projectOptions } from "../../state/namedProjects.ts"
import { useAppStore } from "../../state/store.ts"
import { useChatsShallow } from "../../state/useChatsShallow.ts"
import { BranchList } from "./BranchList.tsx"
import { ForkTreeCanvas } from "./ForkTreeCanvas.tsx"

/** How the chats of a project branched, as a drawing and as a list. */
export function ForkTreeView() {
  const [projectId, chooseProject] = useChosenProject()
  const chats = useProjectChats(projectId)
  const [search, setSearch] = useState("")
  const [showsList, setShowsList] = useState(true)
  const [focusNonce, setFocusNonce] = useState(0)

  // What is typed shows at once, however many branches there are to look through.
  const query = useDeferredValue(search.trim())
  const isFound = useMemo(() => {
    const isMeant = searchFor(query)
    return (chat: Chat) => isMeant(chat.title, firstUserMessageText(chat))
  }, [query])
  const found = useMemo(() => (query ? chats.filter(isFound) : chats), [chats, query, isFound])
  const select = useCallback((id: string) => useAppStore.getState().selectChat(id), [])
  const open = useCallback((id: string) => {
    const { selectChat, setNav } = useAppStore.getState()
    selectChat(id)
    setNav("sessions")
  }, [])
  const selectAndFocus = useCallback(
    (id: string) => {
      select(id)
      setFocusNonce((count) => count + 1)
    },
    [select],
  )
  const isEmpty = chats.length === 0
  return (
    <main className={cx("sheet forktree", { blank: isEmpty })}>
      <header className="view-head">
        <GitFork className="i" />
        <h1>Fork Tree</h1>
        <ProjectPicker projectId={projectId} onChoose={chooseProject} />
        {!isEmpty && <Counts chats={chats} />}
        <i className="grow" />
        <SearchField placeholder="Find a branch…" value={search} onChange={setSearch} />
        <IconButton
          title={showsList ? "Hide branch list" : "Show branch list"}
          active={showsList}
          onClick={() => setShowsList(!showsList)}
        >
          <PanelRight className="i" />
        </IconButton>
      </header>
      {isEmpty ? (
        <NoForks />
      ) : (
        <div className="forktree-body">
          <ForkTreeCanvas key={projectId} {...{ chats, query, isFound, focusNonce }} onSelect={select} onOpen={open} />
          <AnimatePresence initial={false}>
            {showsList && (
              <m.aside
                aria-label="Branches"
                initial={{ width: 0 }}
                animate={{ width: 288 }}
                exit={{ width: 0 }}
                transition={{ duration: 0.28, ease: PANEL_EASE }}
              >
                <BranchList chats={found} query={query} onSelect={selectAndFocus} onOpen={open} />
              </m.aside>
            )}
          </AnimatePresence>
        </div>
      )}
    </main>
  )
}

/** The user's choice holds until the projects change; then the active one is shown again. */
function useChosenProject(): readonly [projectId: string, choose: (projectId: string) => void] {
  const projects = useAppStore((state) => state.projects)
  const activeId = useAppStore((state) => state.activeProjectId)
  const [choice, setChoice] = useState({ id: activeId, activeId, projects })
  if (choice.projects !== projects || choice.activeId !== activeId) {
    const id = projects.some((project) => project.id === activeId) ? activeId : choice.id
    setChoice({ id, activeId, projects })
  }
  const project = projects.find(({ id }) => id === choice.id) ?? projects[0]
  return [project?.id ?? "", (id) => setChoice({ id, activeId, projects })]
}

const NO_BRANCHES: readonly Chat[] = []

function useProjectChats(projectId: string): readonly Chat[] {
  const chats = useChatsShallow()
  return useMemo(() => {
    const shown = Object.values(chats).filter((chat) => chat.projectId === projectId && !chat.archived)
    return projectId && shown.length > 0 ? shown : NO_BRANCHES
  }, [chats, projectId])
}

function ProjectPicker({ projectId, onChoose }: { projectId: string; onChoose: (projectId: string) => void }) {
  const projects = useAppStore((state) => state.projects)
  if (projects.length === 0) return null
  return (
    <SelectField
      variant="ghost"
      ariaLabel="Project"
      value={projectId}
      options={projectOptions(projects)}
      menuWidth={240}
      onChange={onChoose}
    />
  )
}

function Counts({ chats }: { chats: readonly Chat[] }) {
  const drawn = new Set(chats.map(({ id }) => id))
  const roots = chats.filter((chat) => !drawnParent(chat, drawn)).length
  return (
    <small>
      {countOf(roots, "root")} · {countOf(chats.length - roots, "fork")}
    </small>
  )
}

function NoForks() {
  const startChat = () => {
    const { createChat, setNav } = useAppStore.getState()
    createChat()
    setNav("sessions")
  }
  return (
    <EmptyState
      icon={<GitFork className="i" />}
      title="No conversations to branch yet"
      action={<Button onClick={startChat}>New chat</Button>}
    >
      Start a chat, then use <em>Fork</em> on any message - or edit a past message and resend. Every branch shows up
      here as a node you can revisit, summarize, and reply to.
    </EmptyState>
  )
}
