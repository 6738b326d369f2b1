import { type RefObject, useEffect } from "react"
import { recordOf } from "../../../common/json.ts"
import { getBridge } from "../../bridge.ts"
import { useAppStore } from "../../state/store.ts"

const BETWEEN_LINKS_MS = 1_000

/** The browser says, and no script can, whether the sender's own window was pressed a moment ago. */
type FrameMessage = MessageEvent & { readonly userActivation?: UserActivation | null }

/** What the reader does inside a document and means for the viewer: the page sees no key and no click in a frame. */
export function useFrameInput(frame: RefObject<HTMLIFrameElement | null>, followsLinks: boolean): void {
  useEffect(() => {
    let lastLinkAt = Number.NEGATIVE_INFINITY
    const hear = ({ source, data, userActivation, timeStamp }: FrameMessage) => {
      const { pmr, address, missing } = recordOf(data)
      if (!source || source !== frame.current?.contentWindow) return
      if (pmr === "escape" && document.activeElement === frame.current) {
        frame.current.dispatchEvent(new KeyboardEvent("keydown", { key: "Escape", bubbles: true }))
      }
      // An address can carry all that the document knows, so none is opened that nobody has pressed for.
      const isPressed = userActivation?.isActive === true && timeStamp - lastLinkAt > BETWEEN_LINKS_MS
      if (pmr !== "link" || !followsLinks || !isPressed) return
      lastLinkAt = timeStamp
      if (typeof address === "string") void getBridge()?.openExternal?.(address)
      else if (typeof missing === "string" && missing) {
        const text = `This page stands alone, so its link to “${missing.slice(0, 80)}” leads nowhere.`
        useAppStore.getState().pushToast({ kind: "info", text })
      }
    }
    window.addEventListener("message", hear)
    return () => window.removeEventListener("message", hear)
  }, [frame, followsLinks])
}
