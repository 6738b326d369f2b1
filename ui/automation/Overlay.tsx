import { m, useIsPresent } from "framer-motion"
import { type ReactNode, useRef } from "react"
import { useFocusInside } from "../kit/focus.ts"
import { cx, PANEL_EASE, useCover } from "../kit/index.ts"

interface OverlayProps {
  /** From the right it covers the whole editor; from below only its lower part. */
  from: "right" | "below"
  label: string
  children: ReactNode
}

/** Lies over the editor, and takes the focus. Draw it inside an AnimatePresence. */
export function Overlay({ from, label, children }: OverlayProps) {
  const section = useRef<HTMLElement>(null)
  const isOpen = useIsPresent()
  useCover(section, isOpen && from === "right")
  useFocusInside(section, isOpen && from === "below", "dialog")
  const away = { opacity: 0, [from === "right" ? "x" : "y"]: 24 }
  return (
    <m.section
      ref={section}
      inert={!isOpen}
      className={cx("overlay", from)}
      aria-label={label}
      initial={away}
      animate={{ opacity: 1, x: 0, y: 0 }}
      exit={away}
      transition={{ duration: 0.22, ease: PANEL_EASE }}
    >
      {children}
    </m.section>
  )
}
