import type { Off } from "./shell.ts"

/** Those who want to hear of one kind of event. */
export interface Listeners<Values extends unknown[]> {
  add(fn: (...values: Values) => void): Off
  /** One listener's failure does not keep the event from the others. */
  call(...values: Values): void
}

export function createListeners<Values extends unknown[]>(): Listeners<Values> {
  const entries = new Set<{ readonly fn: (...values: Values) => void }>()
  return {
    add(fn) {
      const entry = { fn }
      entries.add(entry)
      return () => void entries.delete(entry)
    },
    call(...values) {
      for (const { fn } of [...entries]) {
        try {
          fn(...values)
        } catch (error) {
          console.error(error)
        }
      }
    },
  }
}
