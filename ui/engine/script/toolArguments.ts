import type { ScriptBudget } from "./budget.ts"
import { BLOCKED_PROPERTIES } from "./members.ts"
import { ScriptClosure } from "./scriptClosure.ts"
import { dateText } from "./scriptDate.ts"
import { BYTES, bytesOf } from "./sizes.ts"

const MAX_DEPTH = 24

type Fail = (message: string) => never

/** Turns a value of a script into plain data for a tool. What is no data (functions, undefined) becomes nothing. */
export function plainData(
  value: unknown,
  label: string,
  fail: Fail,
  budget: ScriptBudget,
  path = new Set<object>(),
  depth = 0,
): unknown {
  // What stands in many places is copied for each.
  budget.take(BYTES.entry + bytesOf(value))
  if (typeof value === "bigint") return value.toString()
  if (typeof value === "function" || typeof value === "symbol" || value instanceof ScriptClosure) return undefined
  if (typeof value !== "object" || value === null) return value
  if (depth > MAX_DEPTH) fail(`${label} arguments are nested too deeply`)
  if (path.has(value)) fail(`${label} arguments contain a circular reference — pass plain data`)
  if (value instanceof Date) return Number.isNaN(value.getTime()) ? null : dateText(value)
  if (value instanceof RegExp) return String(value)

  path.add(value)
  const convert = (part: unknown) => plainData(part, label, fail, budget, path, depth + 1)
  const plain =
    Array.isArray(value) || value instanceof Set
      ? Array.from(value, (item) => convert(item) ?? null)
      : plainRecord(value instanceof Map ? value : Object.entries(value), convert)
  path.delete(value)
  return plain
}

function plainRecord(entries: Iterable<[unknown, unknown]>, convert: (part: unknown) => unknown) {
  const record: Record<string, unknown> = {}
  for (const [key, field] of entries) {
    const name = String(key)
    const plain = BLOCKED_PROPERTIES.has(name) ? undefined : convert(field)
    if (plain !== undefined) record[name] = plain
  }
  return record
}
