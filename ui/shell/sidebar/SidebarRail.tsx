import { FolderPlus, PanelLeftOpen, SquarePen, SquareTerminal } from "lucide-react"
import { IconButton } from "../../kit/index.ts"
import { useAppStore } from "../../state/store.ts"
import { createNewProject } from "./createNewProject.ts"

export function SidebarRail({ onUnfold }: { onUnfold: () => void }) {
  const { createChat, createTerminal } = useAppStore.getState()
  return (
    <aside className="rail" aria-label="Projects">
      <IconButton title="Show sidebar" onClick={onUnfold}>
        <PanelLeftOpen className="i" />
      </IconButton>
      <hr />
      <IconButton title="New chat" onClick={() => createChat()}>
        <SquarePen className="i" />
      </IconButton>
      <IconButton title="New terminal" onClick={() => createTerminal()}>
        <SquareTerminal className="i" />
      </IconButton>
      <IconButton title="New project" onClick={createNewProject}>
        <FolderPlus className="i" />
      </IconButton>
    </aside>
  )
}
