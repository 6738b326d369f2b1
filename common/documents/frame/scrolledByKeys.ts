/**
 * Keys scroll a page only while the focus is in it, and Tab passes over one without a link or a field. So a page that is
 * longer than its place is a stop of its own.
 */
export function keepScrolledByKeys(): void {
  const ring = document.createElement("style")
  ring.dataset.pmr = "focus"
  ring.textContent = "body:focus-visible { outline: auto; outline-offset: -3px; }"
  const look = () => {
    const { body, documentElement } = document
    const page = document.scrollingElement ?? documentElement
    if (!body || page.scrollHeight <= page.clientHeight || body.hasAttribute("tabindex")) return
    body.tabIndex = 0
    document.head.append(ring)
  }
  new ResizeObserver(look).observe(document.documentElement)
  window.addEventListener("load", look)
}
