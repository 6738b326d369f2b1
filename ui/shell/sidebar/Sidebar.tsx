import "./sidebar.css"
import { useEffect, useState } from "react"
import { useViewport } from "../../mobile/viewport.ts"
import { useAppStore } from "../../state/store.ts"
import { ArchivedChatsDialog } from "./ArchivedChatsDialog.tsx"
import { LinkingLine } from "./LinkingLine.tsx"
import { SidebarPanel } from "./SidebarPanel.tsx"
import { SidebarRail } from "./SidebarRail.tsx"
import { UnlinkMoveDialog } from "./UnlinkMoveDialog.tsx"

/** Projects with their chats and terminals, at the left of the workspace. */
export function Sidebar() {
  const { isMobile } = useViewport()
  const isRail = useAppStore((state) => state.ui.sidebarCollapsed) && !isMobile
  const [showsArchive, setShowsArchive] = useState(false)

  useEffect(
    () => () => {
      const { cancelLinking, cancelChatMove } = useAppStore.getState()
      cancelLinking()
      cancelChatMove()
    },
    [],
  )

  if (isRail) return <SidebarRail />
  return (
    <>
      <SidebarPanel onShowArchive={() => setShowsArchive(true)} />
      <LinkingLine />
      <ArchivedChatsDialog open={showsArchive} onClose={() => setShowsArchive(false)} />
      <UnlinkMoveDialog />
    </>
  )
}
