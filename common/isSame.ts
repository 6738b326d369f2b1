import { isRecord } from "./json.ts"

/**
 * Whether two values say the same, however they came to be. A field that is undefined counts as absent, as it does in
 * JSON; `ignored` fields count nowhere.
 */
export function isSame(one: unknown, other: unknown, ignored?: ReadonlySet<string>): boolean {
  if (Object.is(one, other)) return true
  if (Array.isArray(one) && Array.isArray(other))
    return one.length === other.length && one.every((value, index) => isSame(value, other[index], ignored))
  if (!isRecord(one) || !isRecord(other)) return false
  for (const key in one) if (!ignored?.has(key) && !isSame(one[key], other[key], ignored)) return false
  for (const key in other) if (other[key] !== undefined && !(key in one) && !ignored?.has(key)) return false
  return true
}
