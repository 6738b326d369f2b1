import type { ReactNode } from "react"
import { cx } from "./cx.ts"

export interface ToggleProps {
  checked: boolean
  onChange: (next: boolean) => void
  /** May hold a `small` with an explanation. */
  label?: ReactNode
  title?: string
  disabled?: boolean
}

export function Toggle({ checked, onChange, label, title, disabled }: ToggleProps) {
  return (
    <button
      type="button"
      role="switch"
      className="toggle"
      aria-checked={checked}
      aria-label={title}
      title={title}
      disabled={disabled}
      onClick={() => onChange(!checked)}
    >
      <i className={cx("switch", { on: checked })} />
      {label && <span>{label}</span>}
    </button>
  )
}
