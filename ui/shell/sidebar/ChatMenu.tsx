import { Archive, CalendarClock, Link2, Pencil, Trash2, Unlink2 } from "lucide-react"
import { useId, useState } from "react"
import type { Chat } from "../../../common/records/chat.ts"
import { Button, FloatingPanel, MenuItem, type PanelPlace } from "../../kit/index.ts"
import { textScale } from "../../kit/textScale.ts"
import { routinesThatGoOn } from "../../state/routinesThatGoOn.ts"
import { sharedDocOf } from "../../state/sharingAccount.ts"
import { useAppStore } from "../../state/store.ts"

interface ChatMenuProps {
  chat: Chat
  isScheduled: boolean
  /** Null while it is closed. */
  place: PanelPlace | null
  onClose: () => void
  onRename: () => void
}

export function ChatMenu({ place, onClose, ...rest }: ChatMenuProps) {
  return (
    <FloatingPanel staysInside place={place && inWindow(place)} onClose={onClose}>
      <ChatMenuContent {...rest} onClose={onClose} />
    </FloatingPanel>
  )
}

const WIDTH_PX = 224

function inWindow(place: PanelPlace): PanelPlace {
  const width = WIDTH_PX * textScale()
  return { ...place, left: Math.min(place.left, window.innerWidth - width - 8), width }
}

function ChatMenuContent({ chat, isScheduled, onClose, onRename }: Omit<ChatMenuProps, "place">) {
  const id = useId()
  const [isDeleting, setIsDeleting] = useState(false)
  const app = useAppStore.getState()
  const choose = (act: () => unknown) => () => {
    onClose()
    void act()
  }
  if (isDeleting) {
    const question = `Delete “${chat.title}”?`
    return (
      // An alert would be read out as it appears, and again as the keyboard moves into it.
      <div className="ask" role="dialog" aria-label={question} aria-describedby={`${id} ${id}-shared`}>
        <h3>{question}</h3>
        <p id={id}>
          This permanently deletes the chat and its messages. This can't be undone.{" "}
          {routinesThatGoOn(app.routines, [chat])}
        </p>
        {sharedDocOf(chat, app.account) && (
          <p id={`${id}-shared`}>
            {chat.sharedRole === "owner"
              ? "The others in it keep only their own copies."
              : "You leave it; the others keep it."}
          </p>
        )}
        <footer>
          <Button autoFocus variant="subtle" size="sm" onClick={() => setIsDeleting(false)}>
            Cancel
          </Button>
          <Button variant="danger" size="sm" onClick={choose(() => app.deleteChat(chat.id))}>
            Delete
          </Button>
        </footer>
      </div>
    )
  }
  const linked = (chat.linkedChatIds ?? []).map((id) => app.chats[id]).filter((other) => other !== undefined)
  return (
    <div role="menu" aria-label="Chat">
      <MenuItem icon={<Pencil className="i" />} onClick={choose(onRename)}>
        Rename chat
      </MenuItem>
      <MenuItem icon={<Link2 className="i" />} onClick={choose(() => app.startLinking(chat.id))}>
        Link chat…
      </MenuItem>
      {linked.map((other) => (
        <MenuItem
          key={other.id}
          icon={<Unlink2 className="i" />}
          title={other.title}
          onClick={choose(() => app.unlinkChats(chat.id, other.id))}
        >
          Unlink “{other.title}”
        </MenuItem>
      ))}
      <MenuItem icon={<CalendarClock className="i" />} onClick={choose(() => app.scheduleChat(chat.id))}>
        {isScheduled ? "Schedule again…" : "Put on a schedule…"}
      </MenuItem>
      <MenuItem icon={<Archive className="i" />} onClick={choose(() => app.archiveChat(chat.id))}>
        Archive chat
      </MenuItem>
      <hr />
      <MenuItem danger icon={<Trash2 className="i" />} onClick={() => setIsDeleting(true)}>
        Delete chat…
      </MenuItem>
    </div>
  )
}
