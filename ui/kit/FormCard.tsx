import { type ReactNode, useEffect, useRef } from "react"
import { Button, cx, Spinner } from "./index.ts"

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
      // Keys are typed into these forms. Otherwise the browser writes its fields to disk, to restore the page one day.
      autoComplete="off"
      onSubmit={(event) => {
        event.preventDefault()
        onSubmit()
      }}
    >
      {children}
    </form>
  )
}

interface FormButtonsProps {
  /** What the form does. */
  action: string
  isBusy: boolean
  disabled: boolean
  danger?: boolean
  onCancel: () => void
  /** Another way to do it. */
  children?: ReactNode
}

/** The end of a form: what it does, and the way out of it. */
export function FormButtons({ action, isBusy, disabled, danger, onCancel, children }: FormButtonsProps) {
  return (
    <div className="buttons form-end">
      <Button variant="subtle" onClick={onCancel}>
        Cancel
      </Button>
      {children}
      <Button type="submit" variant={danger ? "danger" : "primary"} disabled={disabled}>
        {isBusy && <Spinner />} {action}
      </Button>
    </div>
  )
}
