import { Archive, ArchiveRestore, MessageSquare, Trash2, X } from "lucide-react"
import { useMemo, useRef } from "react"
import { countOf } from "../../../common/countOf.ts"
import type { Chat } from "../../../common/records/chat.ts"
import { dateText, factsLine } from "../../kit/display/facts.ts"
import { IconButton, Modal, useEscape, useRowWindow } from "../../kit/index.ts"
import { useAppStore } from "../../state/store.ts"
import { useChatsShallow } from "../../state/useChatsShallow.ts"

const ROW_PX = 52

export function ArchivedChatsDialog({ open, onClose }: { open: boolean; onClose: () => void }) {
  useEscape(open, onClose)
  return (
    <Modal open={open} onClose={onClose} label="Archived chats">
      <ArchivedChats onClose={onClose} />
    </Modal>
  )
}

function ArchivedChats({ onClose }: { onClose: () => void }) {
  const chats = useChatsShallow()
  const archived = useMemo(
    () =>
      Object.values(chats)
        .filter((chat) => chat.archived)
        .sort((a, b) => b.updatedAt - a.updatedAt),
    [chats],
  )
  return (
    <section className="dialog archive">
      <header>
        <i className="tile-icon accent">
          <Archive className="i" />
        </i>
        <div className="grow">
          <h2>Archived chats</h2>
          <small>
            {archived.length === 0
              ? "Nothing archived"
              : `${countOf(archived.length, "chat")} - click one to restore and open it`}
          </small>
        </div>
        <IconButton title="Close" onClick={onClose}>
          <X className="i" />
        </IconButton>
      </header>
      {archived.length > 0 ? (
        <ArchivedList chats={archived} onOpened={onClose} />
      ) : (
        <div className="state">
          <i className="tile-icon">
            <Archive className="i" />
          </i>
          <p>Hover a chat in the sidebar and click the archive icon to tuck it away here.</p>
        </div>
      )}
    </section>
  )
}

function ArchivedList({ chats, onOpened }: { chats: readonly Chat[]; onOpened: () => void }) {
  const scroller = useRef<HTMLUListElement>(null)
  const tops = useMemo(() => chats.map((_, i) => i * ROW_PX), [chats])
  const { first, end } = useRowWindow(scroller, tops)
  return (
    <ul ref={scroller}>
      <li style={{ height: first * ROW_PX }} aria-hidden="true" />
      {chats.slice(first, end).map((chat) => (
        <ArchivedRow key={chat.id} chat={chat} onOpened={onOpened} />
      ))}
      <li style={{ height: (chats.length - end) * ROW_PX }} aria-hidden="true" />
    </ul>
  )
}

function ArchivedRow({ chat, onOpened }: { chat: Chat; onOpened: () => void }) {
  const projectName = useAppStore((state) => state.projects.find((project) => project.id === chat.projectId)?.name)
  const { archiveChat, selectChat, deleteChat } = useAppStore.getState()
  const restoreAndOpen = () => {
    archiveChat(chat.id)
    selectChat(chat.id)
    onOpened()
  }
  return (
    <li className="archived">
      <button type="button" className="item" title={chat.title} onClick={restoreAndOpen}>
        <MessageSquare className="i" />
        <span className="cut">
          {chat.title}
          <small className="cut">{factsLine([projectName ?? "No project", dateText(chat.updatedAt)])}</small>
        </span>
      </button>
      <IconButton title="Restore" onClick={() => archiveChat(chat.id)}>
        <ArchiveRestore className="i" />
      </IconButton>
      <IconButton title="Delete permanently" danger onClick={() => deleteChat(chat.id)}>
        <Trash2 className="i" />
      </IconButton>
    </li>
  )
}
