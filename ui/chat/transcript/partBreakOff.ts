const MARK = "⚠️ "

/** An answer that broke off ends with the reason. Parts it from what the model had written until then. */
export function partBreakOff(text: string): { readonly written: string; readonly reason: string } {
  const at = text.lastIndexOf(MARK)
  return at < 0 ? { written: text, reason: "" } : { written: text.slice(0, at), reason: text.slice(at + MARK.length) }
}
