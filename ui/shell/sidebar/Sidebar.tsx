import "./sidebar.css"
import { useEffect, useState } from "react"
import { assistantWidthBeside } from "../../kit/display/assistantWidth.ts"
import { useViewport } from "../../kit/viewport.ts"
import { useAppStore } from "../../state/store.ts"
import { ArchivedChatsDialog } from "./ArchivedChatsDialog.tsx"
import { LinkingLine } from "./LinkingLine.tsx"
import { SidebarPanel } from "./SidebarPanel.tsx"
import { SidebarRail } from "./SidebarRail.tsx"
import { UnlinkMoveDialog } from "./UnlinkMoveDialog.tsx"

/** With less than this beside the Assistant, the sidebar gives way to the chat. */
const ROOM_WITH_CHAT_PX = 580

/** Projects with their chats and terminals, at the left of the workspace. */
export function Sidebar() {
  const { isMobile, width } = useViewport()
  const givesWay = useAppStore(({ ui, settings }) => {
    const windowWidth = width / settings.fontScale
    const assistantWidth = assistantWidthBeside("sessions", ui.assistantWidth, windowWidth)
    return ui.assistantOpen && windowWidth - assistantWidth < ROOM_WITH_CHAT_PX
  })
  const isRail = (useAppStore((state) => state.ui.sidebarCollapsed) || givesWay) && !isMobile
  const [showsArchive, setShowsArchive] = useState(false)

  useEffect(
    () => () => {
      const { cancelLinking, cancelChatMove } = useAppStore.getState()
      cancelLinking()
      cancelChatMove()
    },
    [],
  )

  const unfold = () => {
    const { patchUI, toggleAssistant } = useAppStore.getState()
    patchUI({ sidebarCollapsed: false })
    if (givesWay) toggleAssistant(false)
  }

  if (isRail) return <SidebarRail onUnfold={unfold} />
  return (
    <>
      <SidebarPanel onShowArchive={() => setShowsArchive(true)} />
      <LinkingLine />
      <ArchivedChatsDialog open={showsArchive} onClose={() => setShowsArchive(false)} />
      <UnlinkMoveDialog />
    </>
  )
}
