import type { ReactNode } from "react"

export type ChipTone = "success" | "warning" | "info" | "muted"

const classes: Readonly<Record<ChipTone, string>> = { success: "ok", warning: "warn", info: "accent", muted: "none" }

/** How far something outside the application is connected. */
export function StatusChip({ tone, children }: { tone: ChipTone; children: ReactNode }) {
  return <span className={`tag ${classes[tone]}`}>{children}</span>
}
