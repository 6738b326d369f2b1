import "./fields.css"
import { weekdayNames } from "../schedule/describeSchedule.ts"

interface WeekdayButtonsProps {
  /** Monday is 0. While none was ever picked, Monday shows alone. */
  value: readonly number[] | undefined
  onChange: (days: readonly number[]) => void
}

/** One day at least stays picked. */
export function WeekdayButtons({ value, onChange }: WeekdayButtonsProps) {
  const shown = value ?? [0]
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset would bring the box and the legend of a form
    <div className="weekdays" role="group" aria-label="Days">
      {weekdayNames.map((name, day) => {
        const isOn = shown.includes(day)
        const isOnly = isOn && shown.length === 1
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
