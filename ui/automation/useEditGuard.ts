import { useEffect, useState } from "react"
import type { Ask } from "../kit/index.ts"

/** Whether what an editor shows has edits that are not saved. */
export interface Edited {
  readonly id: string
  readonly isDirty: boolean
}

/** Lets no edits of the shown workflow or routine go without asking. */
export function useEditGuard(ask: Ask, what: "workflow" | "routine", shownId: string | undefined) {
  const [edited, setEdited] = useState<Edited>()
  const isDirty = edited?.isDirty === true && edited.id === shownId
  useEffect(() => {
    if (!isDirty) return
    const hold = (event: BeforeUnloadEvent) => event.preventDefault()
    window.addEventListener("beforeunload", hold)
    return () => window.removeEventListener("beforeunload", hold)
  }, [isDirty])

  const unlessDirty = (onConfirm: () => void) => {
    if (!isDirty) return onConfirm()
    ask({
      title: "Discard unsaved changes?",
      message: `Your edits to this ${what} haven’t been saved. Continuing will discard them.`,
      confirmLabel: "Discard",
      onConfirm,
    })
  }
  return { onDirtyChange: setEdited, unlessDirty }
}
