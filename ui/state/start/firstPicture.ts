/** A window that nobody sees draws nothing. */
const DRAWN_WITHIN_MS = 2_000

/** Settles once the page has handed over its first picture: what is not in that picture must not hold it up. */
export function firstPicture(): Promise<void> {
  return new Promise((resolve) => {
    let frame = requestAnimationFrame(function look() {
      if (document.getElementById("root")?.hasChildNodes()) setTimeout(resolve)
      else frame = requestAnimationFrame(look)
    })
    setTimeout(() => {
      cancelAnimationFrame(frame)
      resolve()
    }, DRAWN_WITHIN_MS)
  })
}
