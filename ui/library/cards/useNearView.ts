import { type RefObject, useEffect, useState } from "react"

const MARGIN = "300px"

/** Whether the element has ever come close to what can be seen. */
export function useNearView(element: RefObject<HTMLElement | null>): boolean {
  const [isNear, setIsNear] = useState(false)
  useEffect(() => {
    if (isNear || !element.current) return
    const observer = new IntersectionObserver(
      (entries) => {
        if (entries.some(({ isIntersecting }) => isIntersecting)) setIsNear(true)
      },
      // The first counts for the window, the second for the list that scrolls in it.
      { rootMargin: MARGIN, scrollMargin: MARGIN } as IntersectionObserverInit,
    )
    observer.observe(element.current)
    return () => observer.disconnect()
  }, [isNear, element])
  return isNear
}

/** Marks the element while nobody can see it, so that nothing moves in it. */
export function useRestOutOfSight(element: RefObject<HTMLElement | null>): void {
  useEffect(() => {
    const { current } = element
    if (!current) return
    const observer = new IntersectionObserver((entries) =>
      current.toggleAttribute("data-unseen", entries.at(-1)?.isIntersecting === false),
    )
    observer.observe(current)
    return () => observer.disconnect()
  }, [element])
}
