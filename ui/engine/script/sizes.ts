import { SCRIPT_TEXT_CHARS } from "../../../common/tools/result.ts"

// The built-in functions of the language can fill the memory of the whole page at one stroke, and nothing can interrupt
// them. So no value of a script grows beyond what a tool could ever answer.

const MAX_LIST_LENGTH = 10_000_000

/** Ends the run when a value has become too large. */
export function refuseHuge(value: unknown): void {
  if (Array.isArray(value)) refuseLength(value.length)
  else if (typeof value === "string" && value.length > SCRIPT_TEXT_CHARS) {
    throw new RangeError(`a text of a tool script holds at most ${SCRIPT_TEXT_CHARS} characters`)
  }
}

export function refuseLength(listLength: number): void {
  if (listLength > MAX_LIST_LENGTH) {
    throw new RangeError(`a list of a tool script holds at most ${MAX_LIST_LENGTH} elements`)
  }
}

/** About how much memory the parts of a value take, in bytes. */
export const BYTES = { character: 2, element: 8, entry: 96 } as const

/** Of the value itself, without what it holds. A record is weighed by whoever copies its entries. */
export function bytesOf(value: unknown): number {
  if (typeof value === "string") return value.length * BYTES.character
  if (Array.isArray(value)) return value.length * BYTES.element
  if (value instanceof Map || value instanceof Set) return value.size * BYTES.entry
  return typeof value === "bigint" && BigInt.asIntN(64, value) !== value ? value.toString(32).length : 0
}
