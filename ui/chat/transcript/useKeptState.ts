import { useState } from "react"

const kept = new WeakMap<object, Map<string, unknown>>()

/**
 * State for what the user has entered in a message or on a card. A message far from the view is not drawn, so the state
 * stays with its record, and goes when that does.
 */
export function useKeptState<Value>(record: object, name: string, first: Value): [Value, (value: Value) => void] {
  // Only this hook has written it, under the same name.
  const [value, setValue] = useState(() => (kept.get(record)?.get(name) as Value | undefined) ?? first)
  const keep = (next: Value) => {
    kept.set(record, (kept.get(record) ?? new Map()).set(name, next))
    setValue(next)
  }
  return [value, keep]
}
