import { type RefObject, useRef, useState } from "react"
import { clampDockWidth } from "../kit/display/dockWidth.ts"
import { cx, PanelEdge, useCover, useEscape } from "../kit/index.ts"
import { type Size, useSize } from "../kit/useSize.ts"
import { useAppStore } from "../state/store.ts"
import { ArtifactPanel } from "./artifacts/ArtifactPanel.tsx"

const BESIDE_FROM_PX = 700
const ABOVE_FROM_PX = 600

/** The artifacts of a chat: right of it, as wide as the user likes, or as near to that as `room` allows. */
export function SidePanel({ chatId, room }: { chatId: string; room: RefObject<HTMLElement | null> }) {
  const saved = useAppStore((state) => state.ui.docPanelWidth)
  const [dragged, setDragged] = useState<number | null>(null)
  const width = clampDockWidth(dragged ?? saved)
  const place = placeIn(useSize(room))
  const panel = useRef<HTMLElement>(null)
  const close = () => useAppStore.getState().patchUI({ artifactPanelOpen: false })
  useCover(panel, place === "over")
  useEscape(place === "over", close, { alsoInText: false })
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
      <ArtifactPanel chatId={chatId} onClose={close} />
    </aside>
  )
}

function placeIn({ width, height }: Size): "beside" | "above" | "over" {
  if (width === 0 || width >= BESIDE_FROM_PX) return "beside"
  return height >= ABOVE_FROM_PX ? "above" : "over"
}
