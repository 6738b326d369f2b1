import { useSyncExternalStore } from "react"

/** A hook that answers a module once it has arrived. Loading begins with the first component that uses it. */
export function lateModule<Module>(load: () => Promise<Module>): () => Module | undefined {
  let loaded: Module | undefined
  let isRequested = false
  const waiting = new Set<() => void>()
  const request = async () => {
    isRequested = true
    loaded = await load()
    for (const redraw of [...waiting]) redraw()
  }
  const subscribe = (redraw: () => void) => {
    waiting.add(redraw)
    if (!isRequested) void request()
    return () => waiting.delete(redraw)
  }
  return () => useSyncExternalStore(subscribe, () => loaded)
}
