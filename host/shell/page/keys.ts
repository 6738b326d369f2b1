import { afterPage } from "./afterPage.ts"
import { hostKey, isBrowserShortcut, type KeyPress } from "./hostKey.ts"

/** Without `reload` the browser's own reload serves: a document in a frame has no way to the host. */
export function handleKeys(platform: string, development: boolean, reload?: (skipCache: boolean) => void): void {
  window.addEventListener(
    "keydown",
    (event) => {
      const key = hostKey(pressOf(event), platform, development)
      if (key === null || searchesHistory(event)) return
      event.stopImmediatePropagation()
      if (key === "zoom") return // the browser zooms by itself
      if (key !== "swallow" && !reload) return
      event.preventDefault()
      if (key !== "swallow") reload?.(key === "reloadSkipCache")
    },
    true,
  )
  afterPage("keydown", (event) => {
    const altGraph = event.getModifierState("AltGraph")
    if (isBrowserShortcut(pressOf(event), altGraph, platform, development)) event.preventDefault()
  })
  // Ctrl and the wheel would zoom in steps that nobody asked for.
  window.addEventListener("wheel", (event) => event.ctrlKey && event.preventDefault(), { passive: false })
}

/** In a shell, Ctrl+R searches what was entered before. Loading the page again would end the shell instead. */
function searchesHistory({ key, target }: KeyboardEvent): boolean {
  return key.toLowerCase() === "r" && target instanceof Element && target.closest("[data-shell]") !== null
}

function pressOf(event: KeyboardEvent): KeyPress {
  return { key: event.key, ctrl: event.ctrlKey, meta: event.metaKey, alt: event.altKey, shift: event.shiftKey }
}
