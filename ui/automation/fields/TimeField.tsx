import "./fields.css"
import { Clock } from "lucide-react"
import { useState } from "react"
import { cx } from "../../kit/index.ts"
import { clockValue, clockValueLabel, parseClockValue, parseTypedTime } from "./moments.ts"

interface TimeFieldProps {
  /** "HH:MM" on the 24-hour clock. */
  value: string
  onChange: (value: string) => void
}

/** Takes a time the way people write it. */
export function TimeField({ value, onChange }: TimeFieldProps) {
  const [typed, setTyped] = useState<string | null>(null)
  const { hour, minute } = parseClockValue(value)
  const finish = () => {
    const time = typed === null ? null : parseTypedTime(typed)
    setTyped(null)
    if (time && time !== value) onChange(time)
  }
  return (
    <div className="field small time">
      <label>
        <Clock className="i i14" />
        <input
          aria-label="Time"
          placeholder="9:00 AM"
          value={typed ?? clockValueLabel(value)}
          onFocus={({ currentTarget }) => currentTarget.select()}
          onChange={({ currentTarget }) => setTyped(currentTarget.value)}
          onBlur={finish}
          onKeyDown={(event) => {
            if (event.key === "Enter") finish()
          }}
        />
      </label>
      {(["AM", "PM"] as const).map((half) => {
        const isOn = hour >= 12 === (half === "PM")
        return (
          <button
            key={half}
            type="button"
            className={cx({ on: isOn })}
            aria-pressed={isOn}
            onClick={() => {
              if (!isOn) onChange(clockValue({ hour: (hour % 12) + (half === "PM" ? 12 : 0), minute }))
            }}
          >
            {half}
          </button>
        )
      })}
    </div>
  )
}
