import { shortcutKey } from "../../../common/shortcutKey.ts"
import { afterPage } from "./afterPage.ts"
import { type HostKey, hostKey, isBrowserShortcut, type KeyPress } from "./hostKey.ts"

/** Without `reload` the browser's own reload serves: a document in a frame has no way to the host. */
export function handleKeys(platform: string, development: boolean, reload?: (skipCache: boolean) => void): void {
  window.addEventListener(
    "keydown",
    (event) => {
      const key = hostKey(pressOf(event), platform, development)
      if (key === null || (isInShell(event.target) && isForShell(key, event))) return
      event.stopImmediatePropagation()
      if (key === "zoom") return // the browser zooms by itself
      if (key !== "swallow" && !reload) return
      event.preventDefault()
      if (key !== "swallow") reload?.(key === "reloadSkipCache")
    },
    true,
  )
  const guard = (event: KeyboardEvent) => {
    const altGraph = event.getModifierState("AltGraph")
    if (isBrowserShortcut(pressOf(event), altGraph, platform, development)) event.preventDefault()
  }
  // Editors pass over a key that is prevented already, so the guard comes last: at the end of the key's way, or
  // wherever the page ends that way sooner.
  afterPage("keydown", guard)
  window.addEventListener("keydown", (event) => whenStopped(event, () => guard(event)), true)
  // Ctrl and the wheel would zoom in steps that nobody asked for.
  window.addEventListener("wheel", (event) => event.ctrlKey && event.preventDefault(), { passive: false })
}

function whenStopped(event: Event, act: () => void): void {
  for (const stop of ["stopPropagation", "stopImmediatePropagation"] as const) {
    event[stop] = () => {
      Event.prototype[stop].call(event)
      act()
    }
  }
}

/** Shells have a use of their own for Ctrl+R and F5, and terminals copy with Ctrl+Shift+C. */
const isForShell = (key: HostKey, event: KeyboardEvent) => key === "reload" || shortcutKey(event) === "c"

const isInShell = (target: EventTarget | null) => target instanceof Element && target.closest("[data-shell]") !== null

function pressOf(event: KeyboardEvent): KeyPress {
  const { key, code, ctrlKey: ctrl, metaKey: meta, altKey: alt, shiftKey: shift } = event
  return { key, code, ctrl, meta, alt, shift }
}
