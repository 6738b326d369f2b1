import { useState } from "react"
import type { RoutineSchedule } from "../../../common/records/automation.ts"
import { SelectField } from "../../kit/index.ts"
import { DateTimeField } from "../fields/DateTimeField.tsx"
import { IntervalFields } from "../fields/IntervalFields.tsx"
import { MonthDayLine } from "../fields/MonthDayLine.tsx"
import { clockValue, isoToLocalDateTime, localDateTimeToIso, parseClockValue } from "../fields/moments.ts"
import { TimeField } from "../fields/TimeField.tsx"
import { WeekdayButtons } from "../fields/WeekdayButtons.tsx"
import {
  formatRunTime,
  intervalUnitMinutes,
  scheduleIntervalMinutes,
  splitIntervalMinutes,
} from "../schedule/describeSchedule.ts"
import { RoutineDatesEditor } from "./RoutineDatesEditor.tsx"

const ROUTINE_REPEAT_OPTIONS = [
  { value: "interval", label: "At an interval" },
  { value: "daily", label: "Every day" },
  { value: "weekly", label: "Every week" },
  { value: "monthly", label: "Every month" },
  { value: "once", label: "Once" },
  { value: "dates", label: "On specific dates" },
] as const

type Change = (fields: Partial<RoutineSchedule>) => void

interface ScheduleFieldsProps {
  schedule: RoutineSchedule
  enabled: boolean
  next: number | null
  onChange: Change
}

export function ScheduleFields({ schedule, enabled, next, onChange }: ScheduleFieldsProps) {
  const { repeat, weekdays, dates = [], dayOfMonth = 1 } = schedule
  return (
    <>
      <div className="line">
        <SelectField
          size="sm"
          ariaLabel="Repeat"
          value={repeat}
          options={ROUTINE_REPEAT_OPTIONS}
          onChange={(value) => onChange({ repeat: value })}
        />
        <TimeOfRepeat schedule={schedule} onChange={onChange} />
      </div>
      {repeat === "weekly" && <WeekdayButtons value={weekdays} onChange={(days) => onChange({ weekdays: days })} />}
      {repeat === "monthly" && (
        <MonthDayLine value={dayOfMonth} note="1–28" onChange={(day) => onChange({ dayOfMonth: day })} />
      )}
      {repeat === "dates" && <RoutineDatesEditor dates={dates} onChange={(list) => onChange({ dates: list })} />}
      {next !== null && (
        <p className="hint">
          {enabled ? "Next run: " : "Would next run: "}
          {formatRunTime(next)}
        </p>
      )}
    </>
  )
}

interface PartProps {
  schedule: RoutineSchedule
  onChange: Change
}

function TimeOfRepeat({ schedule, onChange }: PartProps) {
  const { repeat, runAt, atHour: hour = 9, atMinute: minute = 0 } = schedule
  if (repeat === "dates") return null
  if (repeat === "interval") return <IntervalOfRepeat schedule={schedule} onChange={onChange} />
  if (repeat === "once") {
    return (
      <DateTimeField
        placeholder="Pick when"
        value={isoToLocalDateTime(runAt)}
        onChange={(moment) => onChange({ runAt: localDateTimeToIso(moment) })}
      />
    )
  }
  const store = (time: string) => {
    const { hour: atHour, minute: atMinute } = parseClockValue(time)
    onChange({ atHour, atMinute })
  }
  return <TimeField value={clockValue({ hour, minute })} onChange={store} />
}

function IntervalOfRepeat({ schedule: { intervalMinutes = 60 }, onChange }: PartProps) {
  const split = splitIntervalMinutes(intervalMinutes)
  // The unit stays while one types: 120 minutes must not turn into 2 hours before the last 0 of 1200 is there.
  const [chosen, setUnit] = useState(split.unit)
  const unit = intervalMinutes % intervalUnitMinutes[chosen] === 0 ? chosen : split.unit
  const count = intervalMinutes / intervalUnitMinutes[unit]
  return (
    <>
      <IntervalFields
        every={count}
        unit={unit}
        onEvery={(value) => onChange({ intervalMinutes: scheduleIntervalMinutes(value, unit) })}
        onUnit={(next) => {
          setUnit(next)
          onChange({ intervalMinutes: scheduleIntervalMinutes(count, next) })
        }}
      />
      {intervalMinutes <= 5 && <small>Minimum interval is 5 minutes.</small>}
    </>
  )
}
