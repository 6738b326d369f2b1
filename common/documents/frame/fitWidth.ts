const MIN_SCALE = 0.4
/** Wrappers around the whole page lie at the top. */
const MAX_DEPTH = 4

/** A page that is wider than its place is drawn smaller, so that all of it is seen. What scrolls by itself doesn't count. */
export function fitWidth(): void {
  const fit = () => {
    const page = document.documentElement
    page.style.removeProperty("zoom")
    const scale = page.clientWidth / Math.max(...widths(document.body, MAX_DEPTH))
    if (scale < 0.99) page.style.setProperty("zoom", String(Math.max(scale, MIN_SCALE)))
  }
  window.addEventListener("load", fit)
  window.addEventListener("resize", fit)
}

function widths(box: HTMLElement, depth: number): number[] {
  const { position, overflowX } = getComputedStyle(box)
  if (position === "absolute" || position === "fixed") return []
  const inner = depth > 0 && overflowX === "visible" ? [...box.children] : []
  return [box.offsetWidth, ...inner.flatMap((child) => (child instanceof HTMLElement ? widths(child, depth - 1) : []))]
}
