import "./toasts.css"
import { AnimatePresence, m } from "framer-motion"
import type { ReactNode } from "react"
import { PANEL_EASE } from "../../kit/index.ts"
import { useFreeCorner } from "./useFreeCorner.ts"

interface CornerCardProps {
  /** Null while there is nothing to show. Another key enters anew. */
  cardKey: string | null
  kind: "update" | "question"
  children: ReactNode
}

/** A notice in the corner of the window that stays until it is dealt with. */
export function CornerCard({ cardKey, kind, children }: CornerCardProps) {
  const corner = useFreeCorner(cardKey !== null)
  return (
    <AnimatePresence mode="wait">
      {cardKey !== null && (
        <m.section
          key={cardKey}
          className={`toast lasting corner ${kind}`}
          style={corner}
          role={kind === "question" ? "alertdialog" : "status"}
          initial={{ opacity: 0, y: 20, scale: 0.96 }}
          animate={{ opacity: 1, y: 0, scale: 1 }}
          exit={{ opacity: 0, y: 20, scale: 0.97 }}
          transition={{ duration: 0.32, ease: PANEL_EASE }}
        >
          {children}
        </m.section>
      )}
    </AnimatePresence>
  )
}
