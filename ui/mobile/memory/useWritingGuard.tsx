import { type ReactNode, useCallback, useEffect } from "react"
import { type Ask, useDiscardGuard } from "../../kit/index.ts"
import { useAppStore } from "../../state/store.ts"
import type { FormKey } from "../../state/unsaved/unsaved.ts"
import { useConfirmSheet } from "../kit/index.ts"
import { useMobileNav } from "../mobileNav.ts"

/** Asks before the way back takes a text along that is not saved. Answers the sheet, to be placed in the screen. */
export function useWritingGuard(key: FormKey): ReactNode {
  const { pop, askBefore } = useMobileNav()
  const [sheet, openConfirm] = useConfirmSheet()
  const ask = useCallback<Ask>(
    ({ message, ...question }) => openConfirm({ ...question, body: message, danger: true }),
    [openConfirm],
  )
  const leave = useDiscardGuard(key, ask, "What you have written here hasn’t been saved. Going back discards it.")
  useEffect(
    () =>
      askBefore(() => {
        if (!(key in useAppStore.getState().unsaved)) return true
        leave(pop)
        return false
      }),
    [key, askBefore, leave, pop],
  )
  return sheet
}
