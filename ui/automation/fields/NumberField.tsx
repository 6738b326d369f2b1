import "./fields.css"
import { useState } from "react"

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
    const number = text.trim() ? Number(text) : Number.NaN
    if (Number.isFinite(number)) onCommit(Math.min(max, Math.max(min, Math.round(number))))
  }
  return (
    <label className="field small number">
      <input
        type="number"
        aria-label={label}
        min={min}
        max={max}
        value={typed ?? value}
        disabled={disabled}
        onFocus={() => setTyped(String(value))}
        onBlur={() => setTyped(null)}
        onChange={({ currentTarget }) => change(currentTarget.value)}
      />
    </label>
  )
}
