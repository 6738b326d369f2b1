import { Archive, Ellipsis, FolderPlus, Folders, PanelLeftClose } from "lucide-react"
import { useRef, useState } from "react"
import { AnchoredPopover, IconButton, MenuItem } from "../../kit/index.ts"
import { useViewport } from "../../kit/viewport.ts"
import { useAppStore } from "../../state/store.ts"
import { useChatsShallow } from "../../state/useChatsShallow.ts"
import { createNewProject } from "./createNewProject.ts"

export function SidebarHead({ onShowArchive }: { onShowArchive: () => void }) {
  const { isMobile } = useViewport()
  const more = useRef<HTMLButtonElement>(null)
  const [isOpen, setIsOpen] = useState(false)
  const close = () => setIsOpen(false)
  return (
    <header className="side-head">
      <Folders className="i" />
      <h2>Projects</h2>
      <IconButton ref={more} title="More" active={isOpen} aria-haspopup="menu" onClick={() => setIsOpen(!isOpen)}>
        <Ellipsis className="i" />
      </IconButton>
      {!isMobile && (
        <IconButton title="Hide sidebar" onClick={() => useAppStore.getState().patchUI({ sidebarCollapsed: true })}>
          <PanelLeftClose className="i" />
        </IconButton>
      )}
      <AnchoredPopover
        anchorRef={more}
        open={isOpen}
        onClose={close}
        align="right"
        width={200}
        role="menu"
        label="More"
      >
        <MenuItem
          icon={<FolderPlus className="i" />}
          onClick={() => {
            close()
            createNewProject()
          }}
        >
          New project…
        </MenuItem>
        <ArchiveItem
          onClick={() => {
            close()
            onShowArchive()
          }}
        />
      </AnchoredPopover>
    </header>
  )
}

function ArchiveItem({ onClick }: { onClick: () => void }) {
  const chats = useChatsShallow()
  const count = Object.values(chats).filter((chat) => chat.archived).length
  return (
    <MenuItem icon={<Archive className="i" />} onClick={onClick}>
      Archived chats{count > 0 && ` (${count})`}
    </MenuItem>
  )
}
