/**
 * Adds listeners to the document and its window, and adds them again when a page writes itself anew with
 * `document.write`, which takes all of them away. Each call has to add the same functions, so that none acts twice.
 */
export function keepListening(listen: () => void): void {
  listen()
  new MutationObserver(listen).observe(document, { childList: true })
}
