import { NumberField } from "./NumberField.tsx"

interface MonthDayLineProps {
  value: number
  onChange: (day: number) => void
  /** Why not every day can be chosen. */
  note: string
}

export function MonthDayLine({ value, onChange, note }: MonthDayLineProps) {
  return (
    <div className="line">
      On day
      <NumberField label="Day of the month" min={1} max={28} value={value} onCommit={onChange} />
      of each month <small>{note}</small>
    </div>
  )
}
