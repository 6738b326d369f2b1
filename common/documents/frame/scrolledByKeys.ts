/** The page's own frame may be shorter or longer than what is seen of it, so this one lies around the view. */
const RING =
  "html:has(> body:focus)::after { content: ''; position: fixed; inset: 3px; z-index: 2147483647; outline: auto 1px -webkit-focus-ring-color; pointer-events: none; }"

/**
 * Keys scroll a page only while the focus is in it, and Tab passes over one without a link or a field. So a page that is
 * longer than its place is a stop of its own. Whoever clicks into it sees no ring, also not with the next key.
 */
export function keepScrolledByKeys(): void {
  const ring = document.createElement("style")
  ring.dataset.pmr = "focus"
  const look = () => {
    const { body, documentElement } = document
    const page = document.scrollingElement ?? documentElement
    if (!body || page.scrollHeight <= page.clientHeight || body.hasAttribute("tabindex")) return
    body.tabIndex = 0
    body.addEventListener("focus", showRing)
    document.head.append(ring)
  }
  const showRing = () => {
    ring.textContent = `body { outline: none; } ${document.body.matches(":focus-visible") ? RING : ""}`
  }
  new ResizeObserver(look).observe(document.documentElement)
  window.addEventListener("load", look)
}
