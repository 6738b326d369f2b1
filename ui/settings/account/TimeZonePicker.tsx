import { ChevronDown, Search } from "lucide-react"
import { useMemo, useRef, useState } from "react"
import { searchFor } from "../../../common/searchFor.ts"
import { listTimeZones, timeZoneLabel } from "../../account/timeZones.ts"
import { AnchoredPopover, MenuItem } from "../../kit/index.ts"

interface TimeZonePickerProps {
  /** None for the zone of this computer. */
  value: string | undefined
  detected: string
  onChange: (zone: string | undefined) => void
}

const MAX_ROWS = 300

export function TimeZonePicker({ value, detected, onChange }: TimeZonePickerProps) {
  const button = useRef<HTMLButtonElement>(null)
  const [isOpen, setIsOpen] = useState(false)
  const [query, setQuery] = useState("")
  const zones = useMemo(listTimeZones, [])
  const isMeant = searchFor(timeZoneLabel(query.trim()))
  const found = zones.filter((zone) => isMeant(timeZoneLabel(zone))).slice(0, MAX_ROWS)
  const auto = `Auto-detect · ${timeZoneLabel(detected)}`

  const choose = (zone: string | undefined) => {
    onChange(zone)
    setIsOpen(false)
  }

  return (
    <>
      <button
        ref={button}
        type="button"
        className="field select"
        aria-haspopup="dialog"
        aria-expanded={isOpen}
        onClick={() => {
          setQuery("")
          setIsOpen(!isOpen)
        }}
      >
        <span className="cut">{value ? timeZoneLabel(value) : auto}</span>
        <ChevronDown className="i i14" />
      </button>
      <AnchoredPopover
        anchorRef={button}
        open={isOpen}
        onClose={() => setIsOpen(false)}
        matchWidth
        role="dialog"
        label="Time zone"
      >
        <label className="menu-search">
          <Search className="i i14" />
          <input
            data-autofocus
            placeholder="Search time zones…"
            value={query}
            onChange={(event) => setQuery(event.currentTarget.value)}
          />
        </label>
        <div className="time-zones">
          <MenuItem checked={!value} onClick={() => choose(undefined)}>
            {auto}
          </MenuItem>
          {found.map((zone) => (
            <MenuItem key={zone} checked={zone === value} onClick={() => choose(zone)}>
              {timeZoneLabel(zone)}
            </MenuItem>
          ))}
          {found.length === 0 && <p className="menu-empty">No matching time zone.</p>}
        </div>
      </AnchoredPopover>
    </>
  )
}
