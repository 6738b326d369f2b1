import type { ReactNode } from "react"
import { cx } from "../../kit/index.ts"

interface MobileIconButtonProps {
  label: string
  onClick: () => void
  /** The icon. */
  children: ReactNode
  tone?: "plain" | "accent" | "danger"
  disabled?: boolean
  pressed?: boolean
}

export function MobileIconButton({ label, tone = "plain", pressed, ...rest }: MobileIconButtonProps) {
  return (
    <button
      type="button"
      className={cx("phone-icon", tone)}
      aria-label={label}
      title={label}
      aria-pressed={pressed}
      {...rest}
    />
  )
}
