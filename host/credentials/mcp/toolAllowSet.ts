import { asText, listOf } from "../../../common/json.ts"

/** The names in a list or in a text with commas, each once; null when there are none, which allows every tool. */
export function toolAllowSet(names: unknown): ReadonlySet<string> | null {
  const list = typeof names === "string" ? names.split(",") : listOf(names).map(asText)
  const allowed = new Set(list.map((name) => name.trim()).filter(Boolean))
  return allowed.size > 0 ? allowed : null
}
