import { AnimatePresence, m, useIsPresent } from "framer-motion"
import { type ReactNode, useRef } from "react"
import { createPortal } from "react-dom"
import { cx } from "./cx.ts"
import { moveFocusInside, useFocusInside } from "./focus.ts"
import { ownPresses } from "./layer.ts"
import { PANEL_EASE } from "./motion.ts"
import { useWasEver } from "./useWasEver.ts"

export interface ModalProps {
  open: boolean
  /** Called on a press beside the content. Escape is the content's own affair: `useEscape`. */
  onClose: () => void
  children?: ReactNode
  align?: "center" | "top"
  role?: "dialog" | "alertdialog"
  /** For screen readers. */
  label?: string
  /** The id of what they read out after the label. */
  describedBy?: string
  /** It comes by itself: whoever is writing just then keeps the keyboard. */
  unbidden?: boolean
}

export function Modal({ open, ...rest }: ModalProps) {
  if (!useWasEver(open)) return null
  return createPortal(<AnimatePresence>{open && <OpenModal key="modal" {...rest} />}</AnimatePresence>, document.body)
}

function OpenModal({
  onClose,
  children,
  align = "center",
  role = "dialog",
  label,
  describedBy,
  unbidden,
}: Omit<ModalProps, "open">) {
  const content = useRef<HTMLDivElement>(null)
  // While it fades out it takes no more keys and presses.
  const isOpen = useIsPresent()
  useFocusInside(content, isOpen, unbidden ? "panel" : "dialog")
  return (
    <m.div
      className={cx("shade", align)}
      inert={!isOpen}
      initial={{ opacity: 0 }}
      animate={{ opacity: 1 }}
      exit={{ opacity: 0 }}
      transition={{ duration: 0.18 }}
      {...ownPresses}
      onMouseDown={(event) => {
        event.stopPropagation()
        if (event.target === event.currentTarget) onClose()
      }}
    >
      <m.div
        ref={content}
        role={role}
        aria-modal="true"
        aria-label={label}
        aria-describedby={describedBy}
        tabIndex={-1}
        className="modal"
        initial={{ opacity: 0, y: 16, scale: 0.97 }}
        animate={{ opacity: 1, y: 0, scale: 1 }}
        exit={{ opacity: 0, y: 12, scale: 0.98 }}
        transition={{ duration: 0.26, ease: PANEL_EASE }}
        onKeyDown={moveFocusInside}
      >
        {children}
      </m.div>
    </m.div>
  )
}
