import "./fields.css"
import { weekdayNames } from "../schedule/describeSchedule.ts"

interface WeekdayButtonsProps {
  /** Monday is 0. While none was ever picked, Monday shows alone. */
  value: readonly number[] | undefined
  /** Otherwise one day at least stays picked. */
  mayBeEmpty?: boolean
  onChange: (days: readonly number[]) => void
}

export function WeekdayButtons({ value, mayBeEmpty = false, onChange }: WeekdayButtonsProps) {
  const shown = value ?? [0]
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset would bring the box and the legend of a form
    <div className="weekdays" role="group" aria-label="Days">
      {weekdayNames.map((name, day) => {
        const isOn = shown.includes(day)
        const isOnly = !mayBeEmpty && isOn && shown.length === 1
        return (
          <button
            key={name}
            type="button"
            aria-pressed={isOn}
            title={isOnly ? "A weekly schedule needs at least one day" : undefined}
            onClick={() => {
              if (!isOnly) onChange(isOn ? shown.filter((other) => other !== day) : [...(value ?? []), day])
            }}
          >
            {name}
          </button>
        )
      })}
    </div>
  )
}
