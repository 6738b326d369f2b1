import { useState } from "react"
import { useAppStore } from "../../state/store.ts"
import { BottomSheet, MobileButton } from "../kit/index.ts"

interface RenameSheetProps {
  /** Null while nothing is renamed. */
  chatId: string | null
  onClose: () => void
}

export function RenameSheet({ chatId, onClose }: RenameSheetProps) {
  return (
    <BottomSheet open={chatId !== null} onClose={onClose} title="Rename chat">
      {chatId && <RenameForm chatId={chatId} onClose={onClose} />}
    </BottomSheet>
  )
}

function RenameForm({ chatId, onClose }: { chatId: string; onClose: () => void }) {
  const [title, setTitle] = useState(() => useAppStore.getState().chats[chatId]?.title ?? "")
  const save = () => {
    if (title.trim()) useAppStore.getState().renameChat(chatId, title.trim())
    onClose()
  }
  return (
    <form
      className="sheet-form"
      onSubmit={(event) => {
        event.preventDefault()
        save()
      }}
    >
      <label className="field">
        <input
          data-autofocus
          aria-label="Title"
          value={title}
          onFocus={({ currentTarget }) => currentTarget.select()}
          onChange={({ currentTarget }) => setTitle(currentTarget.value)}
        />
      </label>
      <MobileButton onClick={save}>Save</MobileButton>
    </form>
  )
}
