import { type RefObject, useEffect, useState } from "react"
import { recordOf } from "../../../common/json.ts"
import { useAppStore } from "../../state/store.ts"
import { useFrameMessages } from "./useFrameMessages.ts"

/**
 * The address of the page that the frame shows. It is the one before `newest` while a newer page waits, so that it doesn't
 * come under the hands of a reader who has done something in this one, until they want it. What they have only pressed
 * counts until they ask an agent for something: they are waiting to see that. What they have entered always counts.
 */
export function useHeldAddress(
  frame: RefObject<HTMLIFrameElement | null>,
  newest: string | null,
  waits: boolean,
): { readonly address: string | null; readonly isOld: boolean; readonly showNewest: () => void } {
  const [use, setUse] = useState<"used" | "entered" | null>(null)
  const [shown, setShown] = useState(newest)
  useFrameMessages(frame, (message) => {
    const { pmr, type } = recordOf(message)
    if (pmr !== "inspect") return
    if (type === "entered") setUse(type)
    if (type === "used") setUse((before) => before ?? type)
  })
  const isHeld = waits && use !== null
  if (shown !== newest && !isHeld) {
    setShown(newest)
    setUse(null)
  }
  const isOld = isHeld && shown !== newest
  useEffect(() => {
    if (isOld || use !== "used") return
    return useAppStore.subscribe(({ streaming }, before) => {
      if (Object.keys(streaming).some((chatId) => streaming[chatId] && !before.streaming[chatId])) setUse(null)
    })
  }, [isOld, use])
  return { address: isHeld ? shown : newest, isOld, showNewest: () => setUse(null) }
}
