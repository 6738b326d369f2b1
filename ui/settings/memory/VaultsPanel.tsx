import { FolderPlus, Plus } from "lucide-react"
import { useState } from "react"
import type { MemoryVault } from "../../../common/records/memory.ts"
import { getBridge, hasAppBridge } from "../../bridge.ts"
import { Button, ConfirmDialog, Spinner } from "../../kit/index.ts"
import { useAppStore } from "../../state/store.ts"
import { NewVaultForm } from "./NewVaultForm.tsx"
import { countNotes, VaultEntry } from "./VaultEntry.tsx"

export function VaultsPanel() {
  const vaults = useAppStore((state) => state.memoryVaults)
  const { addMemoryVaultFolder, createMemoryVault, pushToast } = useAppStore.getState()
  const [isNaming, setIsNaming] = useState(false)
  const [isWorking, setIsWorking] = useState(false)
  const [toRemove, setToRemove] = useState<MemoryVault | null>(null)

  const create = async (name: string) => {
    setIsWorking(true)
    const made = await createMemoryVault(name)
    setIsWorking(false)
    if (made.ok) setIsNaming(false)
    else pushToast({ kind: "warn", text: made.error || "Could not create the vault." })
  }
  const addFolder = async () => {
    setIsWorking(true)
    const added = await addMemoryVaultFolder()
    setIsWorking(false)
    // Without a sentence the user has closed the dialog.
    if (!added.ok && added.error) pushToast({ kind: "warn", text: added.error })
  }

  if (!getBridge()?.memory) {
    return <p className="faint">Memory vaults need the desktop app or a signed-in account.</p>
  }
  return (
    <div className="stack">
      {vaults.length === 0 ? (
        <p className="faint late">Loading your vaults…</p>
      ) : (
        <ul className="entries">
          {vaults.map((vault) => (
            <VaultEntry key={vault.id} vault={vault} isOnly={vaults.length < 2} onRemove={() => setToRemove(vault)} />
          ))}
        </ul>
      )}
      {isNaming ? (
        <NewVaultForm
          isWorking={isWorking}
          onCreate={(name) => void create(name)}
          onCancel={() => setIsNaming(false)}
        />
      ) : (
        <div className="buttons">
          <Button variant="ghost" onClick={() => setIsNaming(true)}>
            <Plus className="i" /> New vault
          </Button>
          {hasAppBridge() && (
            <Button variant="subtle" disabled={isWorking} onClick={() => void addFolder()}>
              {isWorking ? <Spinner /> : <FolderPlus className="i" />} Add an existing folder…
            </Button>
          )}
        </div>
      )}
      {hasAppBridge() && (
        <p className="faint">A vault has the notes of its folder. Those in sub-folders are neither read nor changed.</p>
      )}
      <RemoveVaultDialog vault={toRemove} onClose={() => setToRemove(null)} />
    </div>
  )
}

/** In the application a vault is a folder, which stays. Elsewhere its notes live in the account and go with it. */
function RemoveVaultDialog({ vault, onClose }: { vault: MemoryVault | null; onClose: () => void }) {
  const { removeMemoryVault, pushToast } = useAppStore.getState()
  const isFolder = hasAppBridge()
  const notes = countNotes(vault?.noteCount)

  const remove = async ({ id, name }: MemoryVault) => {
    const removed = await removeMemoryVault(id)
    if (!removed.ok) pushToast({ kind: "warn", text: removed.error || "Could not remove the vault." })
    else {
      const text = isFolder
        ? `Removed "${name}". The folder and its notes are untouched on disk.`
        : `Deleted the "${name}" vault.`
      pushToast({ kind: "info", text })
    }
  }

  return (
    <ConfirmDialog
      open={vault !== null}
      title={`${isFolder ? "Remove" : "Delete"} “${vault?.name}”?`}
      message={
        isFolder
          ? `The folder and its ${notes} stay exactly where they are on disk — this only stops Pelmora using them. Add the folder back any time to restore it. Chats using this vault fall back to their remaining ones.`
          : `This deletes the vault and its ${notes} from your account. It cannot be undone. Chats using this vault fall back to their remaining ones.`
      }
      confirmLabel={isFolder ? "Remove vault" : "Delete vault"}
      danger
      onConfirm={() => vault && void remove(vault)}
      onClose={onClose}
    />
  )
}
