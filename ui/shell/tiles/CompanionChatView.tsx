import "./tiles.css"
import { useState } from "react"
import { BroadcastConfirmCard } from "../../chat/cards/BroadcastConfirmCard.tsx"
import { MessageComposer, MessageList } from "../../chat/index.ts"
import { Button, cx, wholeTextWhenCut } from "../../kit/index.ts"
import { useAppStore } from "../../state/store.ts"

/** One chat in a narrow window, while its agent uses the desktop. */
export function CompanionChatView({ chatId }: { chatId: string }) {
  const [composerHeight, setComposerHeight] = useState(120)
  const title = useAppStore((state) => state.chats[chatId]?.title)
  const project = useAppStore(({ projects, chats }) => projects.find(({ id }) => id === chats[chatId]?.projectId)?.name)
  const isAnswering = useAppStore((state) => state.streaming[chatId] === true)
  if (title === undefined) return null
  const state = isAnswering ? "Using your desktop" : "Done"
  return (
    <main className="sheet">
      <section className="pane" data-focus-home=".draft">
        <header className="pane-head companion-head">
          <i className={cx("dot", isAnswering ? "now-dot" : "ok")} />
          <h1 onMouseEnter={wholeTextWhenCut}>
            {title}
            <small className="cut">{project ? `${state} · ${project}` : state}</small>
          </h1>
          <i className="grow" />
          <Button
            variant="ghost"
            size="sm"
            title="Put the window back where it was; the agent keeps working"
            onClick={() => useAppStore.getState().setCompanion(false, null, true)}
          >
            Restore window
          </Button>
        </header>
        <MessageList chatId={chatId} bottomPad={composerHeight} />
        <MessageComposer chatId={chatId} onHeight={setComposerHeight} />
        <BroadcastConfirmCard />
      </section>
    </main>
  )
}
