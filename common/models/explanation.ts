import { parseJson, recordOf, textOf } from "../json.ts"

/** What the body of a refused model request says about the reason; "" when it is of no known form. */
export function explanationIn(text: string): string {
  const parsed = parseJson(text)
  // Google puts its error into a list.
  const body = recordOf(Array.isArray(parsed) ? parsed[0] : parsed)
  return textOf(body.detail) || textOf(recordOf(body.error).message)
}

/** Endpoints repeat a refused key in their explanation, which is shown, logged and stored with the chat. */
export function withoutKey(text: string, headers: Readonly<Record<string, string>>): string {
  const key = headers.Authorization?.replace("Bearer ", "") ?? ""
  // An address on the user's own computer takes any word for a key, and that word may stand anywhere.
  return key.length < 6 ? text : text.replaceAll(key, "…")
}
