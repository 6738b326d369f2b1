import { createContext, useContext } from "react"
import { useViewport } from "../../kit/viewport.ts"

/** Whether there is a panel beside the transcript. A list without a pane says nothing, and only phones have one then. */
export const ArtifactPlace = createContext<"panel" | "inline" | undefined>(undefined)

export function useArtifactPlace(): "panel" | "inline" {
  const { isMobile } = useViewport()
  return useContext(ArtifactPlace) ?? (isMobile ? "panel" : "inline")
}
