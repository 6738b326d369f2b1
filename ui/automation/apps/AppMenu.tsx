import "./apps.css"
import { Check, Search } from "lucide-react"
import { AppIcon } from "../../kit/icons/AppIcon.tsx"
import { useAppStore } from "../../state/store.ts"

interface AppSearchInputProps {
  value: string
  onChange: (text: string) => void
}

export function AppSearchInput({ value, onChange }: AppSearchInputProps) {
  return (
    <label className="menu-search">
      <Search className="i i14" />
      <input
        data-autofocus
        aria-label="Search apps"
        placeholder="Search apps…"
        value={value}
        onChange={({ currentTarget }) => onChange(currentTarget.value)}
      />
    </label>
  )
}

interface AppOptionProps {
  id: string
  name: string
  selected: boolean
  disabled?: boolean
  onClick: () => void
}

export function AppOption({ id, name, selected, disabled, onClick }: AppOptionProps) {
  const isConnected = useAppStore((state) => state.connectorStatus[id] === true)
  return (
    <button type="button" role="option" aria-selected={selected} className="item" disabled={disabled} onClick={onClick}>
      <AppIcon id={id} name={name} size={18} />
      <span className="cut">
        {name}
        {!isConnected && <small>Not connected</small>}
      </span>
      {selected && <Check className="i" />}
    </button>
  )
}

export function NoAppMatches({ query }: { query: string }) {
  return <p className="menu-empty">No apps match “{query}”.</p>
}
