import { CornerDownRight, GitFork, MessageSquare } from "lucide-react"
import { type CSSProperties, useMemo, useRef } from "react"
import { countOf } from "../../../common/countOf.ts"
import type { ForkTreeRow } from "../../state/forkRows.ts"
import { useAppStore } from "../../state/store.ts"
import { useChatsShallow } from "../../state/useChatsShallow.ts"
import { MobileEmptyState, MobileListRow, MobileRows, MobileScreen } from "../kit/index.ts"
import { ShortAge } from "../ShortAge.tsx"
import { chatFamilies } from "./chatFamilies.ts"
import { useOpenChat } from "./MobileChatScreen.tsx"

const MAX_INDENT_LEVELS = 6
const INDENT_PX = 18

/** All chats as families, each fork below the chat that it came from. */
export function MobileForkTreeScreen() {
  const chats = useChatsShallow()
  const rows = useMemo(() => chatFamilies(Object.values(chats)), [chats])
  const body = useRef<HTMLDivElement>(null)
  const openChat = useOpenChat()
  if (rows.length === 0) {
    return (
      <MobileScreen>
        <MobileEmptyState
          icon={<GitFork className="i" />}
          title="Nothing to map yet"
          body="Fork a chat (from any assistant reply) to explore a different direction without losing the original — the family tree shows up here."
        />
      </MobileScreen>
    )
  }
  return (
    <MobileScreen flush body={body}>
      {rows.every(({ depth }) => depth === 0) && (
        <p className="phone-note">
          No forks yet — fork any reply in a chat to branch it. Chats appear here as families.
        </p>
      )}
      <MobileRows items={rows} scroller={body}>
        {(row) => <ForkRow key={row.chat.id} row={row} onOpen={openChat} />}
      </MobileRows>
    </MobileScreen>
  )
}

function ForkRow({ row: { chat, depth }, onOpen }: { row: ForkTreeRow; onOpen: (chatId: string) => void }) {
  const { id, title, updatedAt } = chat
  const messageCount = useAppStore((state) => state.chats[id]?.messages.length ?? 0)
  const indent: CSSProperties = { paddingLeft: INDENT_PX * Math.min(depth, MAX_INDENT_LEVELS) }
  return (
    <div className="phone-fork" style={indent}>
      {depth > 0 && <CornerDownRight className="i i14" />}
      <MobileListRow
        icon={depth > 0 ? <GitFork className="i accented" /> : <MessageSquare className="i" />}
        title={title}
        sub={countOf(messageCount, "message")}
        trailing={<ShortAge at={updatedAt} />}
        onClick={() => onOpen(id)}
      />
    </div>
  )
}
