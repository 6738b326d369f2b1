import type { ReactNode } from "react"
import { cx } from "./cx.ts"

/** The name of a key, beside a command. */
export function KeyChip({ children }: { children: ReactNode }) {
  return <kbd>{children}</kbd>
}

/** A small heading over a group of settings or a list. */
export function SectionLabel({ children, className }: { children: ReactNode; className?: string }) {
  return <h3 className={cx("section-label", className)}>{children}</h3>
}
