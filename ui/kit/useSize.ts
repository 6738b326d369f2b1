import { type RefObject, useEffect, useState } from "react"

export interface Size {
  readonly width: number
  readonly height: number
}

/** The size of the element's content, or what it was before it was hidden; zero until it is known. */
export function useSize(element: RefObject<HTMLElement | null>): Size {
  const [size, setSize] = useState<Size>({ width: 0, height: 0 })
  // Not a layout effect: the element may lie around the caller, and is then handed over later.
  useEffect(() => {
    if (!element.current) return
    const observer = new ResizeObserver(([entry]) => {
      const { width = 0, height = 0 } = entry?.contentRect ?? {}
      if (width) setSize({ width, height })
    })
    observer.observe(element.current)
    return () => observer.disconnect()
  }, [element])
  return size
}
