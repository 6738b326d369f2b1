import { Check } from "lucide-react"
import type { ReactNode } from "react"

interface SheetChoiceProps {
  label: string
  hint?: string | undefined
  icon?: ReactNode
  chosen: boolean
  onClick: () => void
}

/** One of several choices in a sheet, of which exactly one holds. */
export function SheetChoice({ label, hint, icon, chosen, onClick }: SheetChoiceProps) {
  return (
    <button type="button" className="sheet-row" aria-pressed={chosen} onClick={onClick}>
      {icon}
      <span>
        <b className="cut">{label}</b>
        {hint && <small>{hint}</small>}
      </span>
      {chosen && <Check className="i i20" />}
    </button>
  )
}
