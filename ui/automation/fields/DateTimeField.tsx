import "./fields.css"
import { CalendarDays, ChevronDown, ChevronLeft, ChevronRight } from "lucide-react"
import { useRef, useState } from "react"
import type { WallTime } from "../../../common/schedule.ts"
import { AnchoredPopover, cx, IconButton } from "../../kit/index.ts"
import { formatClock } from "../schedule/describeSchedule.ts"
import {
  clockValue,
  daysInMonth,
  firstWeekday,
  localDateTimeValue,
  MONTH_NAMES,
  type Month,
  moveMonth,
  parseClockValue,
  parseLocalDateTime,
  WEEKDAY_INITIALS,
} from "./moments.ts"
import { TimeField } from "./TimeField.tsx"

interface DateTimeFieldProps {
  /** "YYYY-MM-DDTHH:MM" in local time, or "". */
  value: string
  onChange: (value: string) => void
  placeholder?: string
}

export function DateTimeField({ value, onChange, placeholder = "Pick a date & time" }: DateTimeFieldProps) {
  const field = useRef<HTMLButtonElement>(null)
  const [isOpen, setIsOpen] = useState(false)
  const moment = parseLocalDateTime(value)
  const [month, setMonth] = useState<Month>(() => moment ?? today())
  const time = moment ?? { hour: 9, minute: 0 }
  const pick = (changed: Partial<WallTime>) => {
    // A time picked first belongs to today's day of the month in view, which may be a shorter one.
    const day = Math.min(today().day, daysInMonth(month))
    onChange(localDateTimeValue({ ...month, day, ...time, ...changed }))
  }
  return (
    <>
      <button
        ref={field}
        type="button"
        className="field small select date-time"
        aria-haspopup="dialog"
        aria-expanded={isOpen}
        onClick={() => setIsOpen(!isOpen)}
      >
        <CalendarDays className="i i14" />
        <span className={cx("cut", !moment && "placeholder")}>{moment ? momentLabel(moment) : placeholder}</span>
        <ChevronDown className="i i14" />
      </button>
      <AnchoredPopover
        anchorRef={field}
        open={isOpen}
        onClose={() => setIsOpen(false)}
        width={270}
        className="calendar"
        role="dialog"
        label={placeholder}
      >
        <header>
          <IconButton title="Previous month" onClick={() => setMonth(moveMonth(month, -1))}>
            <ChevronLeft className="i" />
          </IconButton>
          <b>
            {MONTH_NAMES[month.month]} {month.year}
          </b>
          <IconButton title="Next month" onClick={() => setMonth(moveMonth(month, 1))}>
            <ChevronRight className="i" />
          </IconButton>
        </header>
        <MonthDays month={month} chosen={moment} onPick={(day) => pick({ ...month, day })} />
        <footer>
          <span>At</span>
          <TimeField value={clockValue(time)} onChange={(next) => pick(parseClockValue(next))} />
        </footer>
      </AnchoredPopover>
    </>
  )
}

interface MonthDaysProps {
  month: Month
  chosen: WallTime | null
  onPick: (day: number) => void
}

function MonthDays({ month, chosen, onPick }: MonthDaysProps) {
  const now = today()
  const isIn = (other: Month | null) => other?.year === month.year && other.month === month.month
  return (
    <div className="days">
      {WEEKDAY_INITIALS.map((initials) => (
        <small key={initials}>{initials}</small>
      ))}
      {Array.from({ length: daysInMonth(month) }, (_none, index) => index + 1).map((day) => (
        <button
          key={day}
          type="button"
          className={cx({ today: isIn(now) && now.day === day })}
          style={day === 1 ? { gridColumnStart: firstWeekday(month) + 1 } : undefined}
          aria-pressed={isIn(chosen) && chosen?.day === day}
          onClick={() => onPick(day)}
        >
          {day}
        </button>
      ))}
    </div>
  )
}

function today(): Month & { readonly day: number } {
  const now = new Date()
  return { year: now.getFullYear(), month: now.getMonth(), day: now.getDate() }
}

const momentLabel = ({ year, month, day, hour, minute }: WallTime): string =>
  `${MONTH_NAMES[month]?.slice(0, 3)} ${day}, ${year} · ${formatClock(hour, minute)}`
