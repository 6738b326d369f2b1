/** Runs some time after it was called. Calls that come meanwhile are the same one. */
export function coalesced(delayMs: number, run: () => void): () => void {
  let isWaiting = false
  return () => {
    if (isWaiting) return
    isWaiting = true
    setTimeout(() => {
      isWaiting = false
      run()
    }, delayMs)
  }
}
