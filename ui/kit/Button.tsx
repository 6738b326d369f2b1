import type { ComponentProps } from "react"
import { cx } from "./cx.ts"

export interface ButtonProps extends ComponentProps<"button"> {
  /** At most one "primary" a view or card. "fill" is for a row of equal buttons, "warning" for a step with a consequence. */
  variant?: "primary" | "ghost" | "subtle" | "danger" | "fill" | "warning"
  size?: "md" | "sm"
}

export function Button({ variant = "primary", size = "md", className, type = "button", ...rest }: ButtonProps) {
  return <button type={type} className={cx("button", variant, size === "sm" && "small", className)} {...rest} />
}
