import "./fields.css"
import { useState } from "react"
import { readNumber } from "./readNumber.ts"

interface NumberFieldProps {
  value: number
  min: number
  max: number
  /** Called with a whole number within the limits, while one types. */
  onCommit: (value: number) => void
  label: string
  disabled?: boolean
}

export function NumberField({ value, min, max, onCommit, label, disabled }: NumberFieldProps) {
  const [typed, setTyped] = useState<string | null>(null)
  const change = (text: string) => {
    setTyped(text)
    const number = readNumber(text)
    if (Number.isFinite(number)) onCommit(Math.min(max, Math.max(min, Math.round(number))))
  }
  return (
    <label className="field small number">
      {/* The browser's own number field drops the signs that its language does not use: "2,50" would become 250. */}
      <input
        role="spinbutton"
        inputMode="decimal"
        aria-label={label}
        aria-valuemin={min}
        aria-valuemax={max}
        aria-valuenow={value}
        value={typed ?? value}
        disabled={disabled}
        onFocus={() => setTyped(String(value))}
        onBlur={() => setTyped(null)}
        onChange={({ currentTarget }) => change(currentTarget.value)}
        onKeyDown={(event) => {
          const step = { ArrowUp: 1, ArrowDown: -1 }[event.key]
          if (!step) return
          event.preventDefault()
          change(String(Math.min(max, Math.max(min, value + step))))
        }}
      />
    </label>
  )
}
