import { useRef, useState } from "react"
import { clampDockWidth } from "../kit/display/dockWidth.ts"
import { cx, PanelEdge, useCover, useEscape } from "../kit/index.ts"
import { useAppStore } from "../state/store.ts"
import { ArtifactPanel } from "./artifacts/ArtifactPanel.tsx"
import type { PanelPlace } from "./usePanelPlace.ts"

/** The artifacts of a chat: right of it, as wide as the user likes, or as near to that as there is room. */
export function SidePanel({ chatId, place }: { chatId: string; place: PanelPlace }) {
  const saved = useAppStore((state) => state.ui.docPanelWidth)
  const [dragged, setDragged] = useState<number | null>(null)
  const width = clampDockWidth(dragged ?? saved)
  const panel = useRef<HTMLElement>(null)
  const { closeArtifacts } = useAppStore.getState()
  useCover(panel, place === "over")
  useEscape(place === "over", closeArtifacts, { alsoInText: false })
  return (
    <aside
      ref={panel}
      className={cx("side-panel", place, { dragged: dragged !== null })}
      style={place === "beside" ? { width } : undefined}
    >
      {place === "beside" && (
        <PanelEdge
          width={width}
          hold={clampDockWidth}
          onDrag={setDragged}
          onChange={(docPanelWidth) => useAppStore.getState().patchUI({ docPanelWidth })}
        />
      )}
      <ArtifactPanel chatId={chatId} onClose={closeArtifacts} />
    </aside>
  )
}
