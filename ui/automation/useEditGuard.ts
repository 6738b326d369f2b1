import { useEffect } from "react"
import { type Ask, useDiscardGuard } from "../kit/index.ts"
import { useAppStore } from "../state/store.ts"

/** Lets no edits of the shown workflow or routine go without asking. */
export function useEditGuard(ask: Ask, what: "workflow" | "routine", shownId: string | undefined) {
  const key = `${what}:${shownId}` as const
  const isEdited = useAppStore(({ unsaved }) => key in unsaved)
  useEffect(() => {
    if (!isEdited) return
    const hold = (event: BeforeUnloadEvent) => event.preventDefault()
    window.addEventListener("beforeunload", hold)
    return () => window.removeEventListener("beforeunload", hold)
  }, [isEdited])
  return useDiscardGuard(key, ask, `Your edits to this ${what} haven’t been saved. Continuing will discard them.`)
}
