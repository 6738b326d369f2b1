interface NameInputProps {
  value: string
  onChange: (name: string) => void
  /** For screen readers, and while there is no name. */
  label: string
  placeholder?: string
}

/** A name that is edited where it stands. */
export function NameInput({ value, onChange, label, placeholder = label }: NameInputProps) {
  return (
    <input
      className="name"
      aria-label={label}
      placeholder={placeholder}
      title={value}
      value={value}
      onChange={({ currentTarget }) => onChange(currentTarget.value)}
    />
  )
}
