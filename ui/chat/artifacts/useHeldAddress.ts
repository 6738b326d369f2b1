import { type RefObject, useState } from "react"
import { recordOf } from "../../../common/json.ts"
import { useFrameMessages } from "./useFrameMessages.ts"

/**
 * The address of the page that the frame shows. It is the one before `newest` while a newer page waits, so that it doesn't
 * come under the hands of a reader who has done something in this one, until they want it.
 */
export function useHeldAddress(
  frame: RefObject<HTMLIFrameElement | null>,
  newest: string | null,
  waits: boolean,
): { readonly address: string | null; readonly isOld: boolean; readonly showNewest: () => void } {
  const [wasUsed, setWasUsed] = useState(false)
  const [shown, setShown] = useState(newest)
  useFrameMessages(frame, (message) => {
    const { pmr, type } = recordOf(message)
    if (pmr === "inspect" && type === "used") setWasUsed(true)
  })
  const isHeld = waits && wasUsed
  if (shown !== newest && !isHeld) {
    setShown(newest)
    setWasUsed(false)
  }
  return {
    address: isHeld ? shown : newest,
    isOld: isHeld && shown !== newest,
    showNewest: () => setWasUsed(false),
  }
}
