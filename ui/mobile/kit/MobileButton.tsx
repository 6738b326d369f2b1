import type { ReactNode } from "react"
import { cx, Spinner } from "../../kit/index.ts"

interface MobileButtonProps {
  children: ReactNode
  onClick: () => void
  tone?: "accent" | "quiet" | "danger"
  disabled?: boolean
  /** Takes no presses, and shows that it works. */
  busy?: boolean
  /** Has the focus when the sheet that it lies in opens. */
  first?: boolean
}

const variants = { accent: "primary", quiet: "ghost", danger: "danger" }

export function MobileButton({ children, onClick, tone = "accent", disabled, busy, first }: MobileButtonProps) {
  return (
    <button
      type="button"
      className={cx("button phone-button", variants[tone])}
      disabled={disabled || busy}
      data-autofocus={first || undefined}
      onClick={onClick}
    >
      {busy && <Spinner />}
      {children}
    </button>
  )
}
