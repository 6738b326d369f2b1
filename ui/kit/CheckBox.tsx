import { Check } from "lucide-react"
import type { ReactNode } from "react"

interface CheckBoxProps {
  checked: boolean
  onChange: (next: boolean) => void
  label: ReactNode
}

/** A choice that counts once the form around it is sent. What acts at once is a `Toggle`. */
export function CheckBox({ checked, onChange, label }: CheckBoxProps) {
  return (
    <label className="check">
      <input type="checkbox" checked={checked} onChange={(event) => onChange(event.currentTarget.checked)} />
      <Check className="i i12" />
      <span>{label}</span>
    </label>
  )
}
