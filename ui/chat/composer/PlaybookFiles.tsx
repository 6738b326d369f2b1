import { Files, Plus, X } from "lucide-react"
import { memo, useEffect, useState } from "react"
import type { PlaybookFile } from "../../../common/records/chat.ts"
import { getBridge } from "../../bridge.ts"
import { formatFileSize } from "../../kit/display/fileSize.ts"
import { FileTypeIcon } from "../../kit/icons/FileTypeIcon.tsx"
import { IconButton, MenuItem, SectionLabel } from "../../kit/index.ts"
import { quietly } from "../../state/quietly.ts"
import { useAppStore } from "../../state/store.ts"
import { PickerButton } from "../pickers/PickerButton.tsx"

/** The files that are copied into the working folder with every message while a playbook is attached. */
export const PlaybookFiles = memo(function PlaybookFiles({ chatId }: { chatId: string }) {
  const playbookId = useAppStore((state) => state.chats[chatId]?.playbookId)
  const files = useAppStore((state) => state.chats[chatId]?.playbookFiles)
  if (!playbookId) return null
  return (
    <PickerButton
      title="Playbook files"
      iconOnly
      active={Boolean(files?.length)}
      menuWidth={320}
      menu={() => <FilesMenu chatId={chatId} playbookId={playbookId} files={files ?? []} />}
    >
      <Files className="i" />
    </PickerButton>
  )
})

interface FilesMenuProps {
  chatId: string
  playbookId: string
  files: readonly PlaybookFile[]
}

function FilesMenu({ chatId, playbookId, files }: FilesMenuProps) {
  const [bundled, setBundled] = useState<readonly { readonly name: string; readonly bytes: number }[]>([])
  useEffect(() => {
    let isCurrent = true
    void quietly(getBridge()?.playbookAssets?.(playbookId)).then((assets) => isCurrent && setBundled(assets ?? []))
    return () => {
      isCurrent = false
    }
  }, [playbookId])

  const setFiles = useAppStore((state) => state.setChatPlaybookFiles)
  const pickAttachments = getBridge()?.pickAttachments
  const add = async () => {
    const picked = (await quietly(pickAttachments?.())) ?? []
    const now = useAppStore.getState().chats[chatId]?.playbookFiles ?? []
    const added = picked.filter(({ path }) => !now.some((file) => file.path === path))
    if (added.length > 0) setFiles([...now, ...added.map(({ path, name }) => ({ path, name }))], chatId)
  }
  return (
    <>
      {bundled.length > 0 && (
        <>
          <SectionLabel>Bundled with this playbook</SectionLabel>
          <ul className="file-list">
            {bundled.map(({ name, bytes }) => (
              <li key={name}>
                <FileTypeIcon name={name} />
                <span className="cut">{name}</span>
                <small>{formatFileSize(bytes)}</small>
              </li>
            ))}
          </ul>
        </>
      )}
      <SectionLabel>Yours</SectionLabel>
      <ul className="file-list">
        {files.map((file) => (
          <li key={file.path} title={file.path}>
            <FileTypeIcon name={file.name} />
            <span className="cut">{file.name}</span>
            <IconButton
              className="small"
              title={`Remove ${file.name}`}
              onClick={() =>
                setFiles(
                  files.filter(({ path }) => path !== file.path),
                  chatId,
                )
              }
            >
              <X className="i i14" />
            </IconButton>
          </li>
        ))}
      </ul>
      {files.length === 0 && <p className="menu-empty">Files that the playbook should work with</p>}
      {pickAttachments && (
        <MenuItem icon={<Plus className="i" />} onClick={() => void add()}>
          Add files…
        </MenuItem>
      )}
    </>
  )
}
