import { motion } from "framer-motion"
import type { ReactNode } from "react"
import { cx, PANEL_EASE } from "../shell/kit/index.ts"

interface OverlayProps {
  /** From the right it covers the whole editor; from below only its lower part. */
  from: "right" | "below"
  label: string
  children: ReactNode
}

/** Lies over the editor. Draw it inside an AnimatePresence. */
export function Overlay({ from, label, children }: OverlayProps) {
  const away = { opacity: 0, [from === "right" ? "x" : "y"]: 24 }
  return (
    <motion.section
      className={cx("overlay", from)}
      aria-label={label}
      initial={away}
      animate={{ opacity: 1, x: 0, y: 0 }}
      exit={away}
      transition={{ duration: 0.22, ease: PANEL_EASE }}
    >
      {children}
    </motion.section>
  )
}
