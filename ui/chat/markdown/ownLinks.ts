import { createContext, type ReactNode } from "react"

/** Draws one link of a text; undefined leaves it to the view. */
export type DrawLink = (address: string, children: ReactNode) => ReactNode | undefined

/** For texts whose links lead to other places than the web. */
export const OwnLinks = createContext<DrawLink | null>(null)
