interface CodeFieldProps {
  value: string
  placeholder: string
  onChange: (code: string) => void
}

/** For a code of an authenticator app. */
export function CodeField({ value, placeholder, onChange }: CodeFieldProps) {
  return (
    <label className="field mono">
      <input
        aria-label="Code"
        placeholder={placeholder}
        autoComplete="one-time-code"
        spellCheck={false}
        value={value}
        onChange={(event) => onChange(event.currentTarget.value)}
      />
    </label>
  )
}
