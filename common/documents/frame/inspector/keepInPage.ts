/**
 * Adds an element to the page. Small apps replace the whole body with each change: it then comes back, and `onReturn`
 * finds its place among what is new. Whoever copies the page gets it without the element.
 */
export function keepInPage(element: HTMLElement, onReturn: () => void): void {
  element.style.userSelect = "none"
  const observer = new MutationObserver(() => {
    if (element.isConnected) return
    attach()
    onReturn()
  })
  const attach = () => {
    const { body, documentElement } = document
    const place = body ?? documentElement
    place?.append(element)
    // A page that is written anew has none of its elements any more.
    for (const parent of [document, documentElement, place]) if (parent) observer.observe(parent, { childList: true })
  }
  attach()
}
