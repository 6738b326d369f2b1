import { ChevronDown } from "lucide-react"
import { useRef, useState } from "react"
import { AppIcon } from "../../kit/icons/AppIcon.tsx"
import { AnchoredPopover, cx } from "../../kit/index.ts"
import { connectorsById } from "../../models/connectors.ts"
import { AppOption, AppSearchInput, NoAppMatches } from "./AppMenu.tsx"
import { useAppSearch } from "./appLists.ts"

interface AppPickerProps {
  /** The id of an app, or "". */
  value: string
  onChange: (id: string) => void
}

export function AppPicker({ value, onChange }: AppPickerProps) {
  const field = useRef<HTMLButtonElement>(null)
  const [isOpen, setIsOpen] = useState(false)
  const [query, setQuery] = useState("")
  const apps = useAppSearch(query)
  const chosen = connectorsById.get(value)
  return (
    <>
      <button
        ref={field}
        type="button"
        className="field small select"
        aria-haspopup="dialog"
        aria-expanded={isOpen}
        onClick={() => {
          setIsOpen(!isOpen)
          setQuery("")
        }}
      >
        {chosen && <AppIcon id={chosen.id} name={chosen.name} size={16} />}
        <span className={cx("cut", !chosen && "placeholder")}>{chosen?.name ?? "Choose an app…"}</span>
        <ChevronDown className="i i14" />
      </button>
      <AnchoredPopover
        anchorRef={field}
        open={isOpen}
        onClose={() => setIsOpen(false)}
        matchWidth
        role="dialog"
        label="Apps"
      >
        <AppSearchInput value={query} onChange={setQuery} />
        <div className="app-choices">
          {apps.map(({ id, name }) => (
            <AppOption
              key={id}
              id={id}
              name={name}
              selected={id === value}
              onClick={() => {
                onChange(id)
                setIsOpen(false)
              }}
            />
          ))}
          {apps.length === 0 && <NoAppMatches query={query} />}
        </div>
      </AnchoredPopover>
    </>
  )
}
