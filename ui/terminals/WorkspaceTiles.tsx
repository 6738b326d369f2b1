import "./tiles.css"
import { ChatPane } from "../chat/index.ts"
import { cx } from "../shell/kit/index.ts"
import { Sidebar } from "../shell/sidebar/Sidebar.tsx"
import { useAppStore } from "../state/store.ts"

/** The sessions: the sidebar beside what is open. */
export function WorkspaceTiles() {
  const chatId = useAppStore((state) => state.activeChatId)
  const isEmpty = useAppStore((state) => !state.chats[state.activeChatId]?.messages.length)
  return (
    <>
      <Sidebar />
      <main className={cx("sheet", { blank: isEmpty })}>
        <ChatPane chatId={chatId} active />
      </main>
    </>
  )
}
