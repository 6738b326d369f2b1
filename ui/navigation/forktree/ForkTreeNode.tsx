import { GitFork, Link2, MessageSquare } from "lucide-react"
import { memo } from "react"
import { countOf } from "../../../common/countOf.ts"
import type { Chat } from "../../../common/records/chat.ts"
import { useAnsweringModelName } from "../../chat/cards/useModelName.ts"
import { cx, IconButton, wholeTextWhenCut } from "../../kit/index.ts"
import { linkedChatsOf } from "../../state/links.ts"
import { useAppStore } from "../../state/store.ts"
import { forkLabel, timeAgoShort } from "./forkFacts.ts"
import { HighlightMatch } from "./HighlightMatch.tsx"
import type { NodePlace } from "./layoutForkTree.ts"

export interface ForkTreeNodeProps {
  chat: Chat
  place: NodePlace
  /** The drawn chats that were forked from this one. */
  forkCount: number
  isRoot: boolean
  /** The search does not find it. */
  isFaded: boolean
  query: string
  onSelect: (chatId: string) => void
  onOpen: (chatId: string) => void
  /** The pointer or the focus comes; it goes with null. */
  onHover: (chatId: string | null) => void
}

export const ForkTreeNode = memo(function ForkTreeNode({
  chat,
  place: { centerX, topY },
  forkCount,
  isRoot,
  isFaded,
  query,
  onSelect,
  onOpen,
  onHover,
}: ForkTreeNodeProps) {
  const { id, title, model, updatedAt } = chat
  const isSelected = useAppStore((state) => state.activeChatId === id)
  const isAnswering = useAppStore((state) => state.streaming[id] === true)
  const modelName = useAnsweringModelName(model)
  const { chats } = useAppStore.getState()
  return (
    <article
      className={cx("fork-node", { selected: isSelected, faded: isFaded })}
      style={{ left: centerX, top: topY }}
      title="Click to select · double-click to open in chat"
      onPointerEnter={() => onHover(id)}
      onPointerLeave={() => onHover(null)}
    >
      <h3>
        <i className={cx("fork-badge", { root: isRoot })}>
          {isRoot ? <MessageSquare className="i i12" /> : <GitFork className="i i12" />}
        </i>
        <button
          type="button"
          className="cut"
          onMouseEnter={wholeTextWhenCut}
          onFocus={() => onHover(id)}
          onBlur={() => onHover(null)}
          onClick={() => onSelect(id)}
          onDoubleClick={() => onOpen(id)}
        >
          <HighlightMatch text={title || "New chat"} query={query} />
        </button>
        <DistantLinks chat={chat} />
        {isAnswering ? (
          <i className="dot warn pulse" title="Generating" />
        ) : (
          <IconButton
            className="small"
            title="Fork this branch (duplicate into a new thread)"
            onClick={() => useAppStore.getState().forkChat(id, undefined, { activate: true })}
          >
            <GitFork className="i i12" />
          </IconButton>
        )}
      </h3>
      <p>
        {forkLabel(chat, chats)}
        {forkCount > 0 && ` · ${countOf(forkCount, "fork")}`}
      </p>
      <p>
        <span className="cut">{modelName}</span>
        <time>{timeAgoShort(updatedAt)}</time>
      </p>
    </article>
  )
})

/** Links to chats of other projects, to which no line can lead. */
function DistantLinks({ chat }: { chat: Chat }) {
  const { chats, projects } = useAppStore.getState()
  const distant = linkedChatsOf(chat, chats).filter(({ id }) => chats[id]?.projectId !== chat.projectId)
  if (distant.length === 0) return null
  const names = distant.map(({ id, title }) => {
    const project = projects.find((known) => known.id === chats[id]?.projectId)
    return `“${title}”${project?.name ? ` (${project.name})` : ""}`
  })
  return (
    <i
      className="fork-link"
      title={`Linked to ${names.join(", ")} — in another project, so no link line is drawn here`}
    >
      <Link2 className="i i12" />
    </i>
  )
}
