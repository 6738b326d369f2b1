import { m } from "framer-motion"
import { type ReactNode, useId } from "react"

export interface SegmentOption<Value extends string> {
  readonly value: Value
  readonly label: ReactNode
  readonly icon?: ReactNode
}

export interface SegmentedControlProps<Value extends string> {
  value: Value
  onChange: (value: Value) => void
  options: readonly SegmentOption<Value>[]
  /** For screen readers: what is being chosen. */
  label?: string
}

export function SegmentedControl<Value extends string>({
  value,
  onChange,
  options,
  label,
}: SegmentedControlProps<Value>) {
  const id = useId()
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset would bring the box and the legend of a form
    <span className="segments" role="group" aria-label={label}>
      {options.map((option) => (
        <button
          key={option.value}
          type="button"
          aria-pressed={option.value === value}
          onClick={() => onChange(option.value)}
        >
          {option.value === value && (
            <m.i className="mark" layoutId={id} transition={{ type: "spring", stiffness: 500, damping: 36 }} />
          )}
          <span>
            {option.icon}
            {option.label}
          </span>
        </button>
      ))}
    </span>
  )
}
