const MARK = "⚠️ "
/** Stands before the server's own sentence, and tells a reader nothing. */
const STATUS = /^Server \d{3}: (?=\S)/

/** An answer that broke off ends with the reason. Parts it from what the model had written until then. */
export function partBreakOff(text: string): { readonly written: string; readonly reason: string } {
  const at = text.lastIndexOf(MARK)
  if (at < 0) return { written: text, reason: "" }
  return { written: text.slice(0, at), reason: text.slice(at + MARK.length).replace(STATUS, "") }
}
