import "./fields.css"
import type { CSSProperties, ReactNode } from "react"
import { cx, TextBox } from "../../kit/index.ts"

interface TextFieldProps {
  value: string
  onChange: (text: string) => void
  /** For screen readers. */
  label: string
  placeholder?: string
  /** More than one line: at least so many, and as many as the text needs. */
  lines?: number
  /** Where one begins when the panel around it opens. */
  first?: boolean
  /** Paths and the like. */
  mono?: boolean
  /** A button at the end. */
  children?: ReactNode
}

export function TextField({ value, onChange, label, placeholder, lines, first, mono, children }: TextFieldProps) {
  const common = { "aria-label": label, placeholder, value, "data-autofocus": first }
  return (
    // biome-ignore lint/a11y/noLabelWithoutControl: the input is in it, and has a name of its own
    <label className={cx("field", { area: lines, mono })}>
      {lines ? (
        <TextBox
          {...common}
          style={{ "--lines": lines } as CSSProperties}
          onChange={({ currentTarget }) => onChange(currentTarget.value)}
        />
      ) : (
        <input {...common} onChange={({ currentTarget }) => onChange(currentTarget.value)} />
      )}
      {children}
    </label>
  )
}
