import { FolderPlus, PanelLeftOpen, SquarePen, SquareTerminal } from "lucide-react"
import { IconButton } from "../../kit/index.ts"
import { useAppStore } from "../../state/store.ts"
import { useNewItems } from "./useNewItems.ts"

export function SidebarRail({ onUnfold }: { onUnfold: () => void }) {
  const { createTerminal } = useAppStore.getState()
  const { startChat, startProject } = useNewItems()
  return (
    <aside className="rail" aria-label="Projects">
      <IconButton title="Show sidebar" onClick={onUnfold}>
        <PanelLeftOpen className="i" />
      </IconButton>
      <hr />
      <IconButton title="New chat" onClick={startChat}>
        <SquarePen className="i" />
      </IconButton>
      <IconButton title="New terminal" onClick={() => createTerminal()}>
        <SquareTerminal className="i" />
      </IconButton>
      <IconButton title="New project" onClick={startProject}>
        <FolderPlus className="i" />
      </IconButton>
    </aside>
  )
}
