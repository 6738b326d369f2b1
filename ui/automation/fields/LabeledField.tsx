import "./fields.css"
import type { ReactNode } from "react"

interface LabeledFieldProps {
  label: ReactNode
  /** What the field is for, below it. */
  hint?: ReactNode
  children: ReactNode
}

export function LabeledField({ label, hint, children }: LabeledFieldProps) {
  return (
    <div className="labeled">
      <h4>{label}</h4>
      {children}
      {hint && <small>{hint}</small>}
    </div>
  )
}
