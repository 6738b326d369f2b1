/** Acts behind the last of the document's own listeners, wherever they stop the event. For capturing listeners of the window. */
export function afterPage(event: Event, act: () => void): void {
  const done = new AbortController()
  const finish = () => {
    if (!done.signal.aborted) act()
    done.abort()
  }
  for (const node of event.composedPath())
    for (const capture of [true, false]) {
      const isLast = node === window && !capture
      const look = (seen: Event) => seen === event && (isLast || event.cancelBubble) && finish()
      node.addEventListener(event.type, look, { capture, signal: done.signal })
    }
  const stop = event.stopImmediatePropagation
  event.stopImmediatePropagation = () => {
    stop.call(event)
    finish()
  }
  setTimeout(() => done.abort())
}
