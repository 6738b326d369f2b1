import { useModelLists } from "../../chat/pickers/useModelLists.ts"
import { modelGroups } from "../../models/modelGroups.ts"
import { standInFor } from "../../models/standIns.ts"
import { useAppStore } from "../../state/store.ts"
import { BottomSheet, SheetChoice } from "../kit/index.ts"

interface ModelPickerSheetProps {
  chatId: string
  open: boolean
  onClose: () => void
}

export function ModelPickerSheet({ chatId, open, onClose }: ModelPickerSheetProps) {
  const lists = useModelLists()
  const models = lists.standIns ? modelGroups("", lists, null).flatMap((group) => group.models) : lists.models
  const wanted = useAppStore((state) => state.chats[chatId]?.model)
  const current = wanted && (standInFor(wanted, lists)?.id ?? wanted)
  return (
    <BottomSheet open={open} onClose={onClose} title="Model">
      {models
        .filter(({ unavailable, retired }) => !unavailable && !retired)
        .map(({ id, name, description }) => (
          <SheetChoice
            key={id}
            label={name}
            hint={description}
            chosen={id === current}
            onClick={() => {
              useAppStore.getState().setChatModel(chatId, id)
              onClose()
            }}
          />
        ))}
    </BottomSheet>
  )
}
