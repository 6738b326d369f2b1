import { SelectField } from "../../kit/index.ts"
import { type IntervalUnit, intervalUnitMinutes } from "../schedule/describeSchedule.ts"
import { NumberField } from "./NumberField.tsx"

const INTERVAL_UNIT_OPTIONS = Object.keys(intervalUnitMinutes) as IntervalUnit[]

interface IntervalFieldsProps<Unit extends IntervalUnit> {
  every: number
  unit: Unit
  /** All of them, unless it is said. */
  units?: readonly Unit[]
  onEvery: (count: number) => void
  onUnit: (unit: Unit) => void
}

/** "Every 2 hours", within a line. */
export function IntervalFields<Unit extends IntervalUnit>({
  every,
  unit,
  units = INTERVAL_UNIT_OPTIONS as unknown as readonly Unit[],
  onEvery,
  onUnit,
}: IntervalFieldsProps<Unit>) {
  return (
    <>
      Every
      <NumberField label="Interval" min={1} max={9_999} value={every} onCommit={onEvery} />
      <SelectField
        size="sm"
        ariaLabel="Unit"
        value={unit}
        options={units.map((value) => ({ value, label: value }))}
        onChange={onUnit}
      />
    </>
  )
}
