import { useCallback } from "react"
import { useAppStore } from "../state/store.ts"
import type { FormKey } from "../state/unsaved/unsaved.ts"
import type { Ask } from "./useConfirmation.tsx"

/** For whatever takes a form away from the user: with something typed into it, it happens after a yes, or not at all. */
export function useDiscardGuard(key: FormKey, ask: Ask, message: string): (action: () => void) => void {
  return useCallback(
    (action) => {
      const { unsaved, discardUnsaved } = useAppStore.getState()
      if (!(key in unsaved)) return action()
      ask({
        title: "Discard unsaved changes?",
        message,
        confirmLabel: "Discard",
        onConfirm: () => {
          discardUnsaved(key)
          action()
        },
      })
    },
    [key, ask, message],
  )
}
