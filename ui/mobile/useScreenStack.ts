import { type ReactNode, useEffect, useMemo, useRef, useState } from "react"
import type { MobileNav } from "./mobileNav.ts"

interface StackedScreen {
  readonly key: string
  readonly screen: ReactNode
}

const NO_SCREENS: readonly StackedScreen[] = []

/**
 * The screens over a tab, newest last. Each has an entry in the window's history, so that the phone's own way back
 * leaves it. Another tab begins without any.
 */
export function useScreenStack(tab: string): { readonly top: StackedScreen | undefined; readonly nav: MobileNav } {
  const [stack, setStack] = useState(NO_SCREENS)
  const [stackTab, setStackTab] = useState(tab)
  if (stackTab !== tab) {
    setStackTab(tab)
    setStack(NO_SCREENS)
  }

  const depth = stackTab === tab ? stack.length : 0
  const latestDepth = useRef(depth)
  useEffect(() => {
    latestDepth.current = depth
  }, [depth])

  const asked = useRef<readonly (() => boolean)[]>([])
  useEffect(() => {
    const goBack = () => {
      if (latestDepth.current > 0 && asked.current.at(-1)?.() === false) {
        // The way back has been used up, and the screen stays.
        window.history.pushState(null, "")
      } else setStack((screens) => (screens.length > 0 ? screens.slice(0, -1) : screens))
    }
    window.addEventListener("popstate", goBack)
    return () => window.removeEventListener("popstate", goBack)
  }, [])

  // These never change, so that whoever pushes in an effect does it once.
  const actions = useMemo<Omit<MobileNav, "depth">>(
    () => ({
      push(key, screen) {
        setStack((screens) => [...screens, { key, screen }])
        window.history.pushState({ pmrScreen: key }, "")
      },
      pop() {
        if (latestDepth.current > 0) window.history.back()
      },
      reset: () => setStack(NO_SCREENS),
      askBefore(mayLeave) {
        asked.current = [...asked.current, mayLeave]
        return () => {
          asked.current = asked.current.filter((other) => other !== mayLeave)
        }
      },
    }),
    [],
  )
  const nav = useMemo(() => ({ ...actions, depth }), [actions, depth])
  return { top: depth > 0 ? stack.at(-1) : undefined, nav }
}
