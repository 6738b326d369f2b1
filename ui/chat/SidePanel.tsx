import { type KeyboardEvent, type PointerEvent, useState } from "react"
import { clampDockWidth } from "../shell/display/dockWidth.ts"
import { cx } from "../shell/kit/index.ts"
import { useAppStore } from "../state/store.ts"
import { ArtifactPanel } from "./artifacts/ArtifactPanel.tsx"

const KEY_STEP_PX = 24

/** The artifacts of a chat, right of it. Its width is the user's. */
export function SidePanel({ chatId }: { chatId: string }) {
  const saved = useAppStore((state) => state.ui.docPanelWidth)
  const [dragged, setDragged] = useState<number | null>(null)
  const width = clampDockWidth(dragged ?? saved)
  const save = (docPanelWidth: number) => useAppStore.getState().patchUI({ docPanelWidth })

  const begin = ({ currentTarget, pointerId, clientX }: PointerEvent<HTMLElement>) => {
    currentTarget.setPointerCapture(pointerId)
    let latest = width
    const move = (event: globalThis.PointerEvent) => {
      latest = clampDockWidth(width + clientX - event.clientX)
      setDragged(latest)
    }
    const end = () => {
      currentTarget.removeEventListener("pointermove", move)
      save(latest)
      setDragged(null)
    }
    currentTarget.addEventListener("pointermove", move)
    currentTarget.addEventListener("lostpointercapture", end, { once: true })
  }
  const nudge = (event: KeyboardEvent) => {
    const step = { ArrowLeft: KEY_STEP_PX, ArrowRight: -KEY_STEP_PX }[event.key]
    if (!step) return
    event.preventDefault()
    save(clampDockWidth(width + step))
  }

  return (
    <aside className={cx("side-panel", { dragged: dragged !== null })} style={{ width }}>
      {/* biome-ignore lint/a11y/useSemanticElements: a rule cannot be moved */}
      <div
        role="separator"
        aria-orientation="vertical"
        aria-label="Width of the panel"
        aria-valuenow={width}
        tabIndex={0}
        className="side-edge"
        onPointerDown={begin}
        onKeyDown={nudge}
      />
      <ArtifactPanel chatId={chatId} />
    </aside>
  )
}
