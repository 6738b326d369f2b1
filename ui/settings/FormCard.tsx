import { type ReactNode, useEffect, useRef } from "react"
import { cx } from "../shell/kit/index.ts"

interface FormCardProps {
  onSubmit: () => void
  className?: string
  children: ReactNode
}

/** A form that opens within a settings page. It may open at the lower edge, so it brings itself into view. */
export function FormCard({ onSubmit, className, children }: FormCardProps) {
  const form = useRef<HTMLFormElement>(null)
  useEffect(() => void form.current?.scrollIntoView({ block: "nearest" }), [])
  return (
    <form
      ref={form}
      className={cx("form", className)}
      onSubmit={(event) => {
        event.preventDefault()
        onSubmit()
      }}
    >
      {children}
    </form>
  )
}
