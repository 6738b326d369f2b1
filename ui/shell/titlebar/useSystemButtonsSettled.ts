import { useSyncExternalStore } from "react"

/** The part of the title bar that the system leaves to the page. */
interface WindowControlsOverlay extends EventTarget {
  readonly visible: boolean
  getTitlebarAreaRect(): DOMRect
}

declare global {
  interface Navigator {
    readonly windowControlsOverlay?: WindowControlsOverlay
  }
}

const WIDEST_BUTTONS_PX = 240

/** For its first seconds a window shows the page's address beside the system's buttons, over our own. */
export function useSystemButtonsSettled(): boolean {
  return useSyncExternalStore(subscribe, areSettled)
}

function subscribe(callback: () => void): () => void {
  const overlay = navigator.windowControlsOverlay
  overlay?.addEventListener("geometrychange", callback)
  return () => overlay?.removeEventListener("geometrychange", callback)
}

function areSettled(): boolean {
  const overlay = navigator.windowControlsOverlay
  if (!overlay?.visible) return true
  return window.innerWidth - overlay.getTitlebarAreaRect().right <= WIDEST_BUTTONS_PX
}
