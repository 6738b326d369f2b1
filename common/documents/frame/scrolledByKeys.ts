/**
 * Keys scroll a page only while the focus is in it, and Tab passes over one without a link or a field. So a page that is
 * longer than its place is a stop of its own.
 */
export function keepScrolledByKeys(): void {
  const look = () => {
    const { body, documentElement } = document
    const page = document.scrollingElement ?? documentElement
    if (!body || page.scrollHeight <= page.clientHeight || body.hasAttribute("tabindex")) return
    body.tabIndex = 0
    body.style.outlineOffset = "-2px" // else the ring lies outside the frame
  }
  new ResizeObserver(look).observe(document.documentElement)
  window.addEventListener("load", look)
}
