import { memo } from "react"
import { overlay } from "../../kit/lazyView.ts"
import { useAppStore } from "../../state/store.ts"

const ConfigureButton = overlay(() => import("./ConfigureButton.tsx").then((area) => area.ConfigureButton))

/** Beside the picker of a chat that runs on a model of the user's own. Draws nothing for any other. */
export const PersonalModelMenu = memo(function PersonalModelMenu({ chatId }: { chatId: string }) {
  const row = useAppStore(({ models, chats }) => models.find(({ id, isVrel }) => isVrel && id === chats[chatId]?.model))
  return row ? <ConfigureButton row={row} /> : null
})
