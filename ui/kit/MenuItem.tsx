import { Check } from "lucide-react"
import type { ComponentProps, ReactNode } from "react"
import { cx } from "./cx.ts"

export interface MenuItemProps extends ComponentProps<"button"> {
  /** A 16 px icon. */
  icon?: ReactNode
  /** A second, smaller line. */
  hint?: ReactNode
  danger?: boolean
  /** Given for choices: whether it is the chosen one. */
  checked?: boolean
}

/** One row of a popover panel. Long names end in an ellipsis. */
export function MenuItem({
  icon,
  hint,
  danger,
  checked,
  className,
  children,
  type = "button",
  ...rest
}: MenuItemProps) {
  const kind = checked === undefined ? { role: "menuitem" } : { role: "menuitemradio", "aria-checked": checked }
  return (
    <button type={type} {...kind} className={cx("item", { danger }, className)} {...rest}>
      {icon}
      <span className="cut">
        {children}
        {hint && <small>{hint}</small>}
      </span>
      {checked && <Check className="i" />}
    </button>
  )
}
