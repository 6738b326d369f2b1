import { Activity, History } from "lucide-react"
import { useRef, useState } from "react"
import { countOf } from "../../../common/countOf.ts"
import type { ActivityEvent } from "../../../common/records/workspace.ts"
import { timeAgo } from "../../kit/display/timeAgo.ts"
import { useNow } from "../../kit/display/useNow.ts"
import { AnchoredPopover, IconButton } from "../../kit/index.ts"
import { useAppStore } from "../../state/store.ts"
import { useChatsShallow } from "../../state/useChatsShallow.ts"
import { EVENT_ICONS, type EventIcon } from "./eventIcons.ts"

const MAX_SHOWN = 40
const REFRESH_MS = 30_000
const unknownEvent: EventIcon = { tint: "muted", icon: Activity }

export function RecentActivityMenu() {
  const button = useRef<HTMLButtonElement>(null)
  const [isOpen, setIsOpen] = useState(false)
  const close = () => setIsOpen(false)
  return (
    <>
      <IconButton
        ref={button}
        title="Recent activity"
        active={isOpen}
        aria-haspopup="dialog"
        onClick={() => setIsOpen(!isOpen)}
      >
        <History className="i" />
      </IconButton>
      <AnchoredPopover
        anchorRef={button}
        open={isOpen}
        onClose={close}
        placement="down"
        align="right"
        width={320}
        role="dialog"
        label="Recent activity"
      >
        <RecentEvents onChosen={close} />
      </AnchoredPopover>
    </>
  )
}

function RecentEvents({ onChosen }: { onChosen: () => void }) {
  const events = useAppStore((state) => state.events)
  const chats = useChatsShallow()
  const now = useNow(REFRESH_MS)

  const open = (chatId: string) => {
    const { selectChat, setNav } = useAppStore.getState()
    selectChat(chatId)
    setNav("sessions")
    onChosen()
  }

  return (
    <>
      <header className="menu-head">
        <b>Recent activity</b>
        <small>{countOf(events.length, "event")}</small>
      </header>
      {events.length === 0 && <p className="menu-empty">Nothing yet — recent actions will show up here.</p>}
      <div className="choices events">
        {events.slice(0, MAX_SHOWN).map((event) => (
          <EventRow
            key={event.id}
            event={event}
            now={now}
            onOpen={event.chatId && chats[event.chatId] ? open : undefined}
          />
        ))}
      </div>
    </>
  )
}

type EventRowProps = { event: ActivityEvent; now: number; onOpen: ((chatId: string) => void) | undefined }

function EventRow({ event, now, onOpen }: EventRowProps) {
  // Saved events may be of a kind that this version does not know.
  const { icon: Icon, tint } = EVENT_ICONS[event.kind] ?? unknownEvent
  return (
    <button
      type="button"
      className="item event"
      title={event.label}
      disabled={!onOpen}
      onClick={() => onOpen?.(event.chatId ?? "")}
    >
      <i className={tint}>
        <Icon className="i i14" />
      </i>
      <span className="cut">{event.label}</span>
      <small>{timeAgo(event.at, now)}</small>
    </button>
  )
}
