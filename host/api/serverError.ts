import { isRecord, listOf } from "../../common/json.ts"
import { ServerError } from "../../common/serverApi/serverError.ts"

export const notSignedIn = (): ServerError => new ServerError("Not signed in", 401)

export const unreachable = (): ServerError =>
  new ServerError("Could not reach the server. Check your internet connection.")

/** `detail` is a sentence, or the list of fields that the server found faulty. */
export function humanizeDetail(detail: unknown, status?: number): string {
  if (typeof detail === "string" && detail.trim()) return detail
  const sentences = new Set(listOf(detail).map(_humanizeItem))
  sentences.delete("")
  if (sentences.size > 0) return [...sentences].join(" ")
  if (isRecord(detail) && typeof detail.msg === "string") return detail.msg
  return `Something went wrong${status === undefined ? "" : ` (error ${status})`}. Please try again.`
}

function _humanizeItem(item: unknown): string {
  if (!isRecord(item)) return ""
  const label = _fieldLabel(item.loc)
  const type = String(item.type ?? "")
  const message = String(item.msg ?? "")
  const limits = isRecord(item.ctx) ? item.ctx : {}
  if (type === "string_too_short") return `${label} must be at least ${limits.min_length ?? 8} characters.`
  if (type === "string_too_long") return `${label} must be ${limits.max_length} characters or fewer.`
  if (type === "missing") return `${label} is required.`
  if (type.includes("email") || /email/i.test(message)) return "Please enter a valid email address."
  const sentence = message.replace(/^(String|Value) /, `${label} `)
  return sentence === "" || /[.!?]$/.test(sentence) ? sentence : `${sentence}.`
}

const _FIELD_LABELS: Readonly<Record<string, string>> = {
  password: "Password",
  new_password: "New password",
  current_password: "Current password",
  email: "Email",
  new_email: "Email",
}

function _fieldLabel(place: unknown): string {
  const field = listOf(place)
    .filter((part): part is string => typeof part === "string" && part !== "body")
    .at(-1)
  if (!field) return "This field"
  return _FIELD_LABELS[field] ?? (field[0] ?? "").toUpperCase() + field.slice(1).replaceAll("_", " ")
}
