/** Parsed JSON from outside, of which nothing is known yet. */
export type JsonRecord = Readonly<Record<string, unknown>>

export function isRecord(value: unknown): value is JsonRecord {
  return typeof value === "object" && value !== null && !Array.isArray(value)
}

/** For reading fields of something that may not be an object at all. */
export const recordOf = (value: unknown): JsonRecord => (isRecord(value) ? value : {})

/** The fields of a record that somebody else sends, by their names. Nothing is known of what they hold. */
export const fieldsOf = <Sent>(value: unknown): Fields<Sent> => recordOf(value) as Fields<Sent>
export type Fields<Sent> = { readonly [Name in keyof Sent]?: unknown }

export const listOf = (value: unknown): readonly unknown[] => (Array.isArray(value) ? value : [])

/** The records of a saved list, without what a damaged file holds beside them. Keeps the list when that is nothing. */
export function recordsIn<Item extends object>(value: readonly Item[] | null | undefined): readonly Item[] {
  const list = listOf(value)
  return (list.every(isRecord) ? list : list.filter(isRecord)) as readonly Item[]
}

/** The text, or "" for anything else. */
export const textOf = (value: unknown): string => (typeof value === "string" ? value : "")

/** Like `textOf`, but a number or a flag counts as its text: models write 5 for "5". */
export const asText = (value: unknown): string =>
  typeof value === "number" || typeof value === "boolean" ? String(value) : textOf(value)

/** Null when it is no JSON. */
export function parseJson(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return null
  }
}

/** The record that a model wrote with prose or a code fence around it; null when there is none. */
export function extractJsonObject(text: string): JsonRecord | null {
  const parsed = parseJson(text.slice(text.indexOf("{"), text.lastIndexOf("}") + 1))
  return isRecord(parsed) ? parsed : null
}
