import { type ReactNode, useEffect, useRef } from "react"
import { cx } from "../shell/kit/index.ts"

interface FormCardProps {
  onSubmit: () => void
  className?: string
  children: ReactNode
}

/** A form that opens within a settings page. It may open or grow at the lower edge, so it keeps itself in view. */
export function FormCard({ onSubmit, className, children }: FormCardProps) {
  const form = useRef<HTMLFormElement>(null)
  useEffect(() => {
    const observer = new ResizeObserver(([entry]) => void entry?.target.scrollIntoView({ block: "nearest" }))
    observer.observe(form.current!)
    return () => observer.disconnect()
  }, [])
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
