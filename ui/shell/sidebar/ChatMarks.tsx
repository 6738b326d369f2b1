import { CalendarClock, GitFork, MessageSquare, UsersRound } from "lucide-react"
import type { Routine } from "../../../common/records/automation.ts"
import type { Chat } from "../../../common/records/chat.ts"
import { cx } from "../../kit/index.ts"
import { sharedDocOf } from "../../state/sharingAccount.ts"
import { useAppStore } from "../../state/store.ts"

interface ChatMarksProps {
  chat: Chat
  forkDepth: number
  routine: Routine | undefined
}

/** What kind of chat it is: a fork, driven by a routine, shared, or none of these. */
export function ChatMarks({ chat, forkDepth, routine }: ChatMarksProps) {
  const isShared = useAppStore(({ account }) => sharedDocOf(chat, account) !== undefined)
  return (
    <>
      {forkDepth > 0 && <GitFork className="i i14 fork" />}
      {forkDepth > 1 && <b className="depth">{forkDepth}</b>}
      {routine && <RoutineMark routine={routine} />}
      {isShared && <SharingMark chat={chat} />}
      {forkDepth === 0 && !routine && !isShared && <MessageSquare className="i i14" />}
    </>
  )
}

function RoutineMark({ routine }: { routine: Routine }) {
  const state = routine.running ? " — running now" : routine.enabled ? " — scheduled" : " (currently off)"
  const meaning = `Driven by the routine “${routine.name}”${state}`
  return (
    <i className={cx("routine", { off: !routine.enabled })} title={meaning} role="img" aria-label={meaning}>
      {routine.running ? <i className="dot running" /> : <CalendarClock className="i i14" />}
    </i>
  )
}

function SharingMark({ chat }: { chat: Chat }) {
  const meaning =
    chat.sharedRole === "owner"
      ? "You shared this chat — everyone you added can read and reply"
      : `Shared with you by ${chat.sharedOwner || "a teammate"}`
  return (
    <i className="asks shared" title={meaning} role="img" aria-label={meaning}>
      <UsersRound className="i i14" />
    </i>
  )
}
