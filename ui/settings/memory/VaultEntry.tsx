import { Brain, Check, FolderOpen, FolderSymlink, Pencil, Trash2, X } from "lucide-react"
import { useState } from "react"
import type { MemoryVault } from "../../../common/records/memory.ts"
import { hasAppBridge } from "../../bridge.ts"
import { IconButton } from "../../kit/index.ts"
import { useAppStore } from "../../state/store.ts"
import { Entry } from "../Entry.tsx"
import { NameField } from "../NameField.tsx"

interface VaultEntryProps {
  vault: MemoryVault
  isOnly: boolean
  onRemove: () => void
}

export function VaultEntry({ vault, isOnly, onRemove }: VaultEntryProps) {
  const { id, name, given = name, path, noteCount, cloudLinked } = vault
  const { openMemoryVault, pickMemoryVault, renameMemoryVault, pushToast } = useAppStore.getState()
  const [typed, setTyped] = useState<string | null>(null)
  const isFolder = hasAppBridge()

  const rename = async () => {
    const next = typed?.trim()
    setTyped(null)
    if (!next) return
    const renamed = await renameMemoryVault(id, next)
    if (!renamed.ok) pushToast({ kind: "warn", text: renamed.error || "Could not rename the vault." })
  }

  return (
    <Entry
      icon={<Brain className="i" />}
      name={
        typed === null ? (
          name
        ) : (
          <NameField
            value={typed}
            label="Vault name"
            onChange={setTyped}
            onSave={() => void rename()}
            onCancel={() => setTyped(null)}
          />
        )
      }
      mark={typed === null && cloudLinked && <span className="tag accent">synced</span>}
      detail={
        <>
          {countNotes(noteCount)}
          {path && (
            <code className="path" title={path}>
              <bdi>{path}</bdi>
            </code>
          )}
        </>
      }
      actions={
        typed !== null ? (
          <>
            <IconButton title="Save" onClick={() => void rename()}>
              <Check className="i" />
            </IconButton>
            <IconButton title="Cancel" onClick={() => setTyped(null)}>
              <X className="i" />
            </IconButton>
          </>
        ) : (
          <>
            <IconButton title="Rename this vault" onClick={() => setTyped(given)}>
              <Pencil className="i" />
            </IconButton>
            {isFolder && (
              <>
                <IconButton title="Point this vault at a different folder" onClick={() => void pickMemoryVault(id)}>
                  <FolderSymlink className="i" />
                </IconButton>
                <IconButton title="Open the folder" onClick={() => void openMemoryVault(id)}>
                  <FolderOpen className="i" />
                </IconButton>
              </>
            )}
            <IconButton title={removeTitle(isOnly, isFolder)} danger disabled={isOnly} onClick={onRemove}>
              <Trash2 className="i" />
            </IconButton>
          </>
        )
      }
    />
  )
}

function removeTitle(isOnly: boolean, isFolder: boolean): string {
  if (isOnly) return "This is the only vault — create another before removing it."
  return isFolder ? "Remove this vault (the folder stays on disk)" : "Delete this vault and its notes"
}

export const countNotes = (count = 0): string => `${count} ${count === 1 ? "note" : "notes"}`
