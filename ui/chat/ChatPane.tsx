import "./artifacts/artifacts.css"
import "./chat.css"
import { SquarePen } from "lucide-react"
import { useState } from "react"
import { TypingIndicator } from "../collab/chat/TypingIndicator.tsx"
import { useSharedChatSync } from "../collab/chat/useSharedChatSync.ts"
import { AppGlyph } from "../kit/brand/AppGlyph.tsx"
import { Button, EmptyState, lateModule } from "../kit/index.ts"
import { AddModelKey } from "../settings/providers/AddModelKey.tsx"
import { useLacksModel } from "../settings/providers/useLacksModel.ts"
import { useAppStore } from "../state/store.ts"
import { ArtifactPlace } from "./artifacts/artifactPlace.ts"
import { ChatHeader, type ChatHeaderProps } from "./ChatHeader.tsx"
import { MessageComposer } from "./composer/MessageComposer.tsx"
import { usePanelPlace } from "./usePanelPlace.ts"

const useContent = lateModule(() => import("./shownContent.ts"))

interface ChatPaneProps extends Partial<Omit<ChatHeaderProps, "chatId" | "peers" | "showsPanel">> {
  chatId: string
  /** Shown as one of several tiles. */
  tile?: boolean
  /** The tile in focus. Only it has room for a panel. */
  active?: boolean
}

/** One conversation with its head and its message box, and what was made in it at its side. */
export function ChatPane({ chatId, dock = false, tile = false, active = true, ...head }: ChatPaneProps) {
  const exists = useAppStore((state) => state.chats[chatId] !== undefined)
  const content = useContent()
  const [composerHeight, setComposerHeight] = useState(132)
  const [room, place] = usePanelPlace()
  const { peers } = useSharedChatSync(chatId)
  const canShowPanel = useAppStore(
    ({ chats }) => Boolean(chats[chatId]?.artifacts.length) && !dock && (!tile || active),
  )
  // One that covers the chat comes up for nobody who has not asked for it.
  const isPanelOpen = useAppStore(({ ui }) => (place === "over" ? ui.coveredChatId === chatId : ui.artifactPanelOpen))
  const showsPanel = canShowPanel && isPanelOpen
  if (!exists) return <NoChat />
  return (
    <ArtifactPlace value={dock ? "inline" : "panel"}>
      <div ref={room} className="chat-with-panel" data-focus-home=".draft">
        <section className="pane">
          <ChatHeader chatId={chatId} dock={dock} fullscreen={false} peers={peers} showsPanel={showsPanel} {...head} />
          {content && <content.MessageList chatId={chatId} bottomPad={composerHeight} />}
          <MessageComposer chatId={chatId} onHeight={setComposerHeight} />
          <TypingIndicator peers={peers} above={composerHeight} />
        </section>
        {showsPanel && place && content && <content.SidePanel chatId={chatId} place={place} />}
      </div>
    </ArtifactPlace>
  )
}

/** Without a chat there is no message box: what one sends there would be lost. */
function NoChat() {
  const lacksModel = useLacksModel()
  const hasProjects = useAppStore((state) => state.projects.length > 0)
  if (lacksModel) return <AddModelKey />
  return (
    <EmptyState
      icon={<AppGlyph size={20} />}
      title="What shall we work on?"
      action={
        <Button onClick={() => useAppStore.getState().createChat()}>
          <SquarePen className="i i14" /> New chat
        </Button>
      }
    >
      {hasProjects ? "Choose a chat at the left, or begin a new one." : "Begin a chat, and say what you need."}
    </EmptyState>
  )
}
