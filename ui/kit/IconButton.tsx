import type { ComponentProps } from "react"
import { cx } from "./cx.ts"

export interface IconButtonProps extends ComponentProps<"button"> {
  /** The tool or view that it stands for is on. */
  active?: boolean
  /** It takes something away, at once or after a question. */
  danger?: boolean
  /** The tooltip, and the name for screen readers. */
  title?: string
}

export function IconButton({ active, danger, className, title, type = "button", ...rest }: IconButtonProps) {
  return (
    <button
      type={type}
      className={cx("icon-button", { on: active, danger }, className)}
      title={title}
      aria-label={title}
      aria-pressed={active}
      {...rest}
    />
  )
}
