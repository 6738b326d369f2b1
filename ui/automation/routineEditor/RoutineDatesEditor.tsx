import { Clock, X } from "lucide-react"
import { useState } from "react"
import { Button, cx, IconButton } from "../../kit/index.ts"
import { DateTimeField } from "../fields/DateTimeField.tsx"
import { localDateTimeToIso } from "../fields/moments.ts"
import { formatRunTime, sortedRunTimes, upcomingRunTimes } from "../schedule/describeSchedule.ts"

interface RoutineDatesEditorProps {
  /** ISO texts. */
  dates: readonly string[]
  onChange: (dates: readonly string[]) => void
}

export function RoutineDatesEditor({ dates, onChange }: RoutineDatesEditorProps) {
  const [picked, setPicked] = useState("")
  const now = Date.now()
  const ahead = upcomingRunTimes(dates, now)
  const add = () => {
    const iso = localDateTimeToIso(picked)
    if (!iso) return
    setPicked("")
    if (dates.some((date) => Date.parse(date) === Date.parse(iso))) return
    onChange([...dates, iso].toSorted((a, b) => Date.parse(a) - Date.parse(b)))
  }
  return (
    <div className="dates">
      <div className="line">
        <DateTimeField value={picked} onChange={setPicked} />
        <Button variant="ghost" disabled={!picked} onClick={add}>
          Add
        </Button>
      </div>
      <ul>
        {[...new Set(sortedRunTimes(dates))].map((time) => (
          <li key={time} className={cx({ passed: time <= now, next: time === ahead[0] })}>
            <Clock className="i i14" />
            <span>{formatRunTime(time)}</span>
            {time === ahead[0] && <small>next</small>}
            {time <= now && <small>passed</small>}
            <IconButton
              className="small"
              title="Remove this date"
              onClick={() => onChange(dates.filter((date) => Date.parse(date) !== time))}
            >
              <X className="i i12" />
            </IconButton>
          </li>
        ))}
      </ul>
      <p className="hint">{datesHint(dates.length, ahead.length)}</p>
    </div>
  )
}

function datesHint(all: number, ahead: number): string {
  if (all === 0) return "No dates yet — pick one above and press Add. It runs once at each."
  return ahead === 0
    ? "Every date here has passed — add another, or the routine switches itself off."
    : `${ahead} still to run. The routine switches itself off after the last one.`
}
