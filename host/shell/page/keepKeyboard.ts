const FIELDS = "input, textarea, [contenteditable]"
/** A frame lives in another process, where the news takes a moment to arrive. */
const CROSSING_MS = 1000

/**
 * The browser lets a frame take the focus only for some seconds after the user has pressed in it, and every key that it
 * then gets begins them anew. They end here as soon as the user turns to a field of the page.
 */
export function keepKeyboardFromFrames(): void {
  let wasInFrame = false
  let left: { readonly field: HTMLElement; readonly at: number } | null = null

  window.addEventListener("focusin", ({ target }) => {
    if (!wasInFrame || !(target instanceof HTMLElement) || !target.matches(FIELDS)) return
    wasInFrame = false
    if (target !== left?.field || performance.now() - left.at > CROSSING_MS)
      left = { field: target, at: performance.now() }
    spendPresses()
  })
  window.addEventListener("blur", () => {
    // Only now does the page know who has the focus.
    setTimeout(() => {
      if (!(document.activeElement instanceof HTMLIFrameElement)) return
      wasInFrame = true
      if (left && performance.now() - left.at < CROSSING_MS) left.field.focus()
    })
  })
}

/** Handing a right on uses up what the user's presses allow, in all frames; the page hands one to itself. */
function spendPresses(): void {
  if (!navigator.userActivation.isActive) return
  const options = { targetOrigin: location.origin, delegate: "fullscreen" }
  window.postMessage(null, options)
}
