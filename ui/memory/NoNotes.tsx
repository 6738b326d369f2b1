import { Brain, FolderX, Plus } from "lucide-react"
import type { MemoryVault } from "../../common/records/memory.ts"
import { hasAppBridge } from "../bridge.ts"
import { Button, EmptyState, FailedState, LoadingState } from "../kit/index.ts"
import { useAppStore } from "../state/store.ts"

interface NoNotesProps {
  vault: MemoryVault | undefined
  isLoading: boolean
  onCreate: () => void
}

/** Stands in the place of the graph while there is nothing to show, and says why. */
export function NoNotes({ vault, isLoading, onCreate }: NoNotesProps) {
  const { loadMemory, openMemoryVault } = useAppStore.getState()
  if (isLoading) return <LoadingState />
  if (vault?.unreachable) {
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
