import { useEffect, useRef } from "react"

interface NameFieldProps {
  value: string
  /** For screen readers. */
  label: string
  placeholder?: string
  onChange: (text: string) => void
  onSave: () => void
  onCancel: () => void
}

/** A name that is being typed: Enter saves it, Escape gives up. */
export function NameField({ value, label, placeholder, onChange, onSave, onCancel }: NameFieldProps) {
  const input = useRef<HTMLInputElement>(null)
  useEffect(() => {
    input.current?.focus()
    input.current?.select()
  }, [])
  return (
    <label className="field small grow">
      <input
        ref={input}
        aria-label={label}
        placeholder={placeholder}
        value={value}
        onChange={(event) => onChange(event.currentTarget.value)}
        onKeyDown={(event) => {
          if (event.nativeEvent.isComposing) return
          if (event.key === "Enter") onSave()
          if (event.key === "Escape") onCancel()
        }}
      />
    </label>
  )
}
