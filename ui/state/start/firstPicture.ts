/** A window that nobody sees draws nothing. */
const DRAWN_WITHIN_MS = 2_000

/** Settles once the window shows something: what is not in that picture must not hold it up. */
export function firstPicture(): Promise<void> {
  return new Promise((resolve) => {
    setTimeout(resolve, DRAWN_WITHIN_MS)
    const watch = new PerformanceObserver((paints) => {
      if (paints.getEntriesByName("first-contentful-paint").length === 0) return
      watch.disconnect()
      resolve()
    })
    watch.observe({ type: "paint", buffered: true })
  })
}
