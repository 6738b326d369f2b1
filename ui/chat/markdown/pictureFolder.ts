import { createContext } from "react"

/** Whose pictures a text may show by their paths. "" for a text that was written on another computer. */
export const PictureFolder = createContext("")
