import { ArrowUpRight, GitFork } from "lucide-react"
import { type CSSProperties, useMemo, useRef } from "react"
import type { Chat } from "../../../common/records/chat.ts"
import { cx, IconButton, useRowWindow } from "../../kit/index.ts"
import { useAppStore } from "../../state/store.ts"
import { forkDepth, forkLabel } from "./forkFacts.ts"
import { HighlightMatch } from "./HighlightMatch.tsx"

const ROW_PX = 44
const MAX_INDENT_LEVELS = 8

interface BranchListProps {
  /** Those that the search finds. */
  chats: readonly Chat[]
  query: string
  onSelect: (chatId: string) => void
  onOpen: (chatId: string) => void
}

export function BranchList({ chats, query, onSelect, onOpen }: BranchListProps) {
  const rows = useMemo(() => {
    const all = useAppStore.getState().chats
    return chats
      .map((chat) => ({ chat, depth: forkDepth(chat, all) }))
      .sort((a, b) => a.depth - b.depth || a.chat.createdAt - b.chat.createdAt)
  }, [chats])
  const list = useRef<HTMLUListElement>(null)
  const tops = useMemo(() => rows.map((_, index) => index * ROW_PX), [rows])
  const { first, end } = useRowWindow(list, tops)
  return (
    <div className="branches">
      <h2>Branches ({rows.length})</h2>
      {rows.length === 0 && <p>No branch matches “{query}”.</p>}
      <ul ref={list}>
        <li style={{ height: first * ROW_PX }} aria-hidden="true" />
        {rows.slice(first, end).map((row) => (
          <BranchRow key={row.chat.id} {...row} query={query} onSelect={onSelect} onOpen={onOpen} />
        ))}
        <li style={{ height: Math.max(0, rows.length - end) * ROW_PX }} aria-hidden="true" />
      </ul>
    </div>
  )
}

interface BranchRowProps extends Omit<BranchListProps, "chats"> {
  chat: Chat
  depth: number
}

function BranchRow({ chat, depth, query, onSelect, onOpen }: BranchRowProps) {
  const { id, title } = chat
  const isActive = useAppStore((state) => state.activeChatId === id)
  const isAnswering = useAppStore((state) => state.streaming[id] === true)
  const indent: CSSProperties & Record<"--in", string> = { "--in": `${12 * Math.min(depth, MAX_INDENT_LEVELS)}px` }
  return (
    <li className="branch" style={indent}>
      <button
        type="button"
        className="row"
        title={title}
        aria-current={isActive || undefined}
        onClick={() => onSelect(id)}
      >
        {depth > 0 && <GitFork className="i i12" />}
        <i className={cx("dot", isAnswering ? "warn pulse" : "ok")} />
        <span>
          <HighlightMatch text={title || "New chat"} query={query} />
          <small>{forkLabel(chat, useAppStore.getState().chats)}</small>
        </span>
      </button>
      <IconButton className="small" title="Open in chat" onClick={() => onOpen(id)}>
        <ArrowUpRight className="i i14" />
      </IconButton>
    </li>
  )
}
