import { createContext, type ReactNode, useContext } from "react"

/** The screens that lie over the current tab. */
export interface MobileNav {
  /** The key names what the screen shows: "chat:<id>". */
  readonly push: (key: string, screen: ReactNode) => void
  /** Leaves the top screen, like the phone's own way back. */
  readonly pop: () => void
  readonly reset: () => void
  /** What the top screen, or the sheet over it, says to every way back from it. Answers how to end this. */
  readonly askBefore: (mayLeave: () => boolean) => () => void
  readonly depth: number
}

const nowhere = () => undefined

export const MobileNavProvider = createContext<MobileNav>({
  ...{ push: nowhere, pop: nowhere, reset: nowhere, askBefore: () => nowhere },
  depth: 0,
})

export const useMobileNav = (): MobileNav => useContext(MobileNavProvider)
