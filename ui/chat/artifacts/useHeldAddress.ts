import { type RefObject, useState } from "react"
import { recordOf } from "../../../common/json.ts"
import { useFrameMessages } from "./useFrameMessages.ts"

/**
 * What a newer page waits for, so that it doesn't come under its reader's hands: for nothing, for what they have typed, or
 * also for a page in which they have pressed something. It comes when that is gone, or when the reader wants it.
 */
export type PageWaits = "never" | "words" | "use"

const UNUSED = { hasWords: false, isPressed: false }

/** The address of the page that the frame shows, which may be the one before `newest`. */
export function useHeldAddress(
  frame: RefObject<HTMLIFrameElement | null>,
  newest: string | null,
  waits: PageWaits,
): { readonly address: string | null; readonly isOld: boolean; readonly showNewest: () => void } {
  const [use, setUse] = useState(UNUSED)
  const [shown, setShown] = useState(newest)
  useFrameMessages(frame, (message) => {
    const { pmr, type, on } = recordOf(message)
    if (pmr !== "inspect") return
    if (type === "writing") setUse((before) => ({ ...before, hasWords: on === true }))
    if (type === "pressed") setUse((before) => (before.isPressed ? before : { ...before, isPressed: true }))
  })
  const isUsed = (waits !== "never" && use.hasWords) || (waits === "use" && use.isPressed)
  if (shown !== newest && !isUsed) {
    setShown(newest)
    setUse(UNUSED)
  }
  return {
    address: isUsed ? shown : newest,
    isOld: isUsed && shown !== newest,
    showNewest: () => setUse(UNUSED),
  }
}
