import { useState } from "react"
import { clampDockWidth } from "../shell/display/dockWidth.ts"
import { cx, PanelEdge } from "../shell/kit/index.ts"
import { useAppStore } from "../state/store.ts"
import { ArtifactPanel } from "./artifacts/ArtifactPanel.tsx"

/** The artifacts of a chat, right of it. Its width is the user's. */
export function SidePanel({ chatId }: { chatId: string }) {
  const saved = useAppStore((state) => state.ui.docPanelWidth)
  const [dragged, setDragged] = useState<number | null>(null)
  const width = clampDockWidth(dragged ?? saved)
  return (
    <aside className={cx("side-panel", { dragged: dragged !== null })} style={{ width }}>
      <PanelEdge
        width={width}
        hold={clampDockWidth}
        onDrag={setDragged}
        onChange={(docPanelWidth) => useAppStore.getState().patchUI({ docPanelWidth })}
      />
      <ArtifactPanel chatId={chatId} />
    </aside>
  )
}
