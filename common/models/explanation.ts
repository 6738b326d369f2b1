import { isRecord, parseJson, recordOf, textOf } from "../json.ts"

/** What the body of a refused model request says about the reason; "" when it is of no known form. */
export function explanationIn(text: string): string {
  if (/^\s*<(!doctype|html)/i.test(text)) {
    const title = /<title[^>]*>([^<]*)/i.exec(text)?.[1]?.trim()
    return title ? `a web page came back, “${title}”` : "a web page came back"
  }
  return reasonIn(parseJson(text))
}

/** The sentence in what a provider says of a failure, which each packs in its own way. */
export function reasonIn(said: unknown): string {
  if (typeof said === "string") return said
  // Google puts its error into a list; others list each field that they refuse.
  if (Array.isArray(said)) return said.map(reasonIn).filter(Boolean).join("; ")
  if (!isRecord(said)) return ""
  const { detail, error, message, msg, loc, metadata } = said
  // A router's own sentence says no more than that its provider failed.
  const { raw } = recordOf(metadata)
  const fromProvider = typeof raw === "string" ? explanationIn(raw) || raw : reasonIn(raw)
  const field = Array.isArray(loc) ? `${loc.at(-1)}: ` : ""
  return (
    fromProvider || reasonIn(detail) || reasonIn(error) || reasonIn(message) || (textOf(msg) && field + textOf(msg))
  )
}

/** Endpoints repeat a refused key in their explanation, which is shown, logged and stored with the chat. */
export function withoutKey(text: string, headers: Readonly<Record<string, string>>): string {
  const key = headers.Authorization?.replace("Bearer ", "") ?? ""
  // An address on the user's own computer takes any word for a key, such as "ollama", and that may stand anywhere.
  return /^([a-z]{0,10}|.{0,5})$/i.test(key) ? text : text.replaceAll(key, "…")
}
