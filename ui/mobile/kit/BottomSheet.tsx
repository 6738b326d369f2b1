import { m, type PanInfo, useDragControls } from "framer-motion"
import { type ReactNode, useEffect, useRef } from "react"
import { createPortal } from "react-dom"
import { moveFocusInside, useFocusInside } from "../../kit/focus.ts"
import { cx, PANEL_EASE, useEscape } from "../../kit/index.ts"
import { ownPresses } from "../../kit/layer.ts"
import { useMobileNav } from "../mobileNav.ts"

interface BottomSheetProps {
  open: boolean
  onClose: () => void
  children: ReactNode
  /** Covers the whole window, and has no handle. */
  full?: boolean
  title?: string
}

const CLOSES_AFTER_PX = 90
const CLOSES_AT_PX_PER_SECOND = 500

/** Rises from the lower edge over everything else. A drag down on its handle closes it. */
export function BottomSheet({ open, ...rest }: BottomSheetProps) {
  return open && createPortal(<OpenSheet {...rest} />, document.body)
}

/** The phone's own way back closes the sheet, and leaves the screen below it. */
function useWayBack(onClose: () => void): void {
  const { askBefore } = useMobileNav()
  const latest = useRef(onClose)
  useEffect(() => {
    latest.current = onClose
  })
  useEffect(
    () =>
      askBefore(() => {
        latest.current()
        return false
      }),
    [askBefore],
  )
}

function OpenSheet({ onClose, children, full = false, title }: Omit<BottomSheetProps, "open">) {
  const sheet = useRef<HTMLDivElement>(null)
  const drag = useDragControls()
  // A long press opens a sheet under the finger, and lifting the finger then clicks on whatever lies there now.
  const wasPressed = useRef(false)
  useEscape(true, onClose)
  useWayBack(onClose)
  useFocusInside(sheet, true, "dialog")
  const settle = (_event: unknown, { offset, velocity }: PanInfo) => {
    if (offset.y > CLOSES_AFTER_PX || velocity.y > CLOSES_AT_PX_PER_SECOND) onClose()
  }
  return (
    <div
      className="phone-over"
      {...ownPresses}
      onPointerDownCapture={() => {
        wasPressed.current = true
      }}
      onClickCapture={(event) => {
        const isFromKeyboard = event.detail === 0
        if (!wasPressed.current && !isFromKeyboard) event.stopPropagation()
      }}
    >
      <m.div
        className="phone-shade"
        initial={{ opacity: 0 }}
        animate={{ opacity: 1 }}
        transition={{ duration: 0.22 }}
        onClick={onClose}
      />
      <m.div
        ref={sheet}
        role="dialog"
        aria-modal="true"
        aria-label={title}
        tabIndex={-1}
        className={cx("phone-sheet", { full })}
        initial={{ opacity: 0, y: 48 }}
        animate={{ opacity: 1, y: 0 }}
        transition={{ duration: 0.22, ease: PANEL_EASE }}
        drag={full ? false : "y"}
        dragControls={drag}
        dragListener={false}
        dragConstraints={{ top: 0, bottom: 0 }}
        dragElastic={{ top: 0, bottom: 0.9 }}
        onDragEnd={settle}
        onKeyDown={moveFocusInside}
      >
        {!full && (
          <header onPointerDown={(event) => drag.start(event)}>
            <i className="grab" />
            {title && <h2>{title}</h2>}
          </header>
        )}
        <div className="phone-sheet-body">{children}</div>
      </m.div>
    </div>
  )
}
