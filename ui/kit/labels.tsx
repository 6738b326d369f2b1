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

/** Choices of a menu or a list box under a small heading. A real heading has no place there. */
export function MenuGroup({ label, children }: { label: string | null | undefined; children: ReactNode }) {
  return (
    // biome-ignore lint/a11y/useSemanticElements: it is no part of a form
    <div role="group" aria-label={label ?? undefined}>
      {label && (
        <div className="section-label" aria-hidden="true">
          {label}
        </div>
      )}
      {children}
    </div>
  )
}
