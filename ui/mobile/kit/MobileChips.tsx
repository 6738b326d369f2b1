interface MobileChipsProps<Key extends string> {
  value: Key
  onChange: (key: Key) => void
  options: readonly { readonly key: Key; readonly label: string; readonly badge?: number }[]
}

/** A row of filters that scrolls sideways. */
export function MobileChips<Key extends string>({ value, onChange, options }: MobileChipsProps<Key>) {
  return (
    <div className="pills">
      {options.map(({ key, label, badge = 0 }) => (
        <button key={key} type="button" aria-pressed={key === value} onClick={() => onChange(key)}>
          {label}
          {badge > 0 && <small>{badge}</small>}
        </button>
      ))}
    </div>
  )
}
