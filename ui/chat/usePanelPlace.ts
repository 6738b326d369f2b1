import { type RefCallback, useCallback, useState } from "react"
import { useAppStore } from "../state/store.ts"

export type PanelPlace = "beside" | "above" | "over"

const BESIDE_FROM_PX = 700
const ABOVE_FROM_PX = 600

/** Where there is room for a panel in the box that gets the ref. Undefined until the box has a size. */
export function usePanelPlace(): readonly [box: RefCallback<HTMLElement>, place: PanelPlace | undefined] {
  const [place, setPlace] = useState<PanelPlace>()
  const box = useCallback((element: HTMLElement | null) => {
    if (!element) return
    let last: PanelPlace | undefined
    const observer = new ResizeObserver(([entry]) => {
      const { width = 0, height = 0 } = entry?.contentRect ?? {}
      if (!width) return
      const next = width >= BESIDE_FROM_PX ? "beside" : height >= ABOVE_FROM_PX ? "above" : "over"
      // What was opened beside the chat is not to cover it when the room shrinks.
      if (last && next !== last) useAppStore.getState().patchUI({ coveredChatId: null })
      last = next
      setPlace(next)
    })
    observer.observe(element)
    return () => observer.disconnect()
  }, [])
  return [box, place]
}
