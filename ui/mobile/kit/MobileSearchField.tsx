import { Search } from "lucide-react"

interface MobileSearchFieldProps {
  value: string
  onChange: (text: string) => void
  placeholder?: string
}

export function MobileSearchField({ value, onChange, placeholder = "Search…" }: MobileSearchFieldProps) {
  return (
    <label className="field">
      <Search className="i" />
      <input
        type="search"
        enterKeyHint="search"
        aria-label={placeholder}
        placeholder={placeholder}
        value={value}
        onChange={({ currentTarget }) => onChange(currentTarget.value)}
      />
    </label>
  )
}
