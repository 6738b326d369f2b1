import { type IntervalUnit, intervalUnitMinutes } from "../schedule/describeSchedule.ts"

export const intervalUnitOptions = (Object.keys(intervalUnitMinutes) as IntervalUnit[]).map((unit) => ({
  value: unit,
  label: unit,
}))
