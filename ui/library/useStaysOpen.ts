import { useEffect } from "react"
import { currentViewport } from "../kit/viewport.ts"
import { useAppStore } from "../state/store.ts"

/** Who enlarges the page or narrows the window gets the other layout, in which the open document is opened again. */
export function useStaysOpen(docId: string): void {
  useEffect(() => {
    const { isMobile } = currentViewport
    return () => {
      if (currentViewport.isMobile !== isMobile) useAppStore.getState().openLibraryDoc(docId)
    }
  }, [docId])
}
