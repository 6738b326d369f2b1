import { Folder, FolderOpen, FolderPlus, X } from "lucide-react"
import { memo } from "react"
import { IconButton, MenuItem } from "../../kit/index.ts"
import { lastPathPart, workingFolder } from "../../state/folders.ts"
import { useAppStore } from "../../state/store.ts"
import { PickerButton } from "./PickerButton.tsx"

/** The folder that the agent works in. */
export const FolderButton = memo(function FolderButton({ chatId }: { chatId: string }) {
  const folder = useAppStore((state) => workingFolder(state, chatId))
  return (
    <PickerButton
      title={folder ? `Working folder: ${folder}` : "Working folder"}
      menuWidth={320}
      menu={(close) => <FolderMenu chatId={chatId} folder={folder} onClose={close} />}
    >
      <FolderOpen className="i i14" />
      <span className="cut">{folder ? lastPathPart(folder) || folder : "Folder"}</span>
    </PickerButton>
  )
})

function FolderMenu({ chatId, folder, onClose }: { chatId: string; folder: string; onClose: () => void }) {
  const savedFolders = useAppStore((state) => state.settings.savedFolders)
  const { chooseFolder, removeSavedFolder, pickChatFolder } = useAppStore.getState()
  return (
    <>
      <div className="choices">
        {savedFolders
          .toSorted((a, b) => b.lastUsed - a.lastUsed)
          .map(({ id, label, path }) => (
            <div key={id} className="removable">
              <MenuItem
                icon={<Folder className="i" />}
                hint={
                  <span className="path">
                    <bdi>{path}</bdi>
                  </span>
                }
                checked={path === folder}
                title={path}
                onClick={() => {
                  chooseFolder(chatId, path)
                  onClose()
                }}
              >
                {label}
              </MenuItem>
              <IconButton className="small" title={`Forget ${label}`} onClick={() => removeSavedFolder(id)}>
                <X className="i i14" />
              </IconButton>
            </div>
          ))}
      </div>
      {savedFolders.length > 0 && <hr />}
      <MenuItem
        icon={<FolderPlus className="i" />}
        onClick={() => {
          onClose()
          void pickChatFolder(chatId)
        }}
      >
        Choose a folder…
      </MenuItem>
    </>
  )
}
