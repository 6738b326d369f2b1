import { Brain, FolderX, Plus } from "lucide-react"
import { useEffect } from "react"
import type { MemoryVault } from "../../common/records/memory.ts"
import { hasAppBridge } from "../bridge.ts"
import { Button, EmptyState, FailedState, LoadingState } from "../kit/index.ts"
import { useAppStore } from "../state/store.ts"

const LOOK_AGAIN_MS = 5000

interface NoNotesProps {
  vault: MemoryVault | undefined
  isLoading: boolean
  onCreate: () => void
}

/** Stands in the place of the graph while there is nothing to show, and says why. */
export function NoNotes({ vault, isLoading, onCreate }: NoNotesProps) {
  const { loadMemory, openMemoryVault } = useAppStore.getState()
  const isAway = vault?.unreachable === true
  // A drive that comes back tells nobody.
  useEffect(() => {
    if (!isAway) return
    const timer = setInterval(() => void loadMemory(), LOOK_AGAIN_MS)
    return () => clearInterval(timer)
  }, [isAway, loadMemory])
  if (isLoading) return <LoadingState />
  if (isAway) {
    return (
      <FailedState
        icon={<FolderX className="i" />}
        title="The notes could not be loaded"
        onRetry={() => void loadMemory()}
      >
        The vault’s folder is not there: {vault.path}
      </FailedState>
    )
  }
  return (
    <EmptyState
      icon={<Brain className="i" />}
      title="Nothing remembered yet"
      action={
        <div className="buttons">
          <Button onClick={onCreate}>
            <Plus className="i i14" /> Write the first note
          </Button>
          {hasAppBridge() && vault && (
            <Button variant="ghost" onClick={() => void openMemoryVault(vault.id)}>
              Open vault folder
            </Button>
          )}
        </div>
      }
    >
      As you work, the assistant saves what matters - preferences, client facts, metric definitions, approaches that
      worked - as linked notes you can see, edit, and search right here. It's a folder of plain markdown on your machine
      {hasAppBridge() && " (a valid Obsidian vault)"}, never uploaded.
    </EmptyState>
  )
}
