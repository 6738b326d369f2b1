import type { Secret } from "../credentials/hiddenText.ts"

/**
 * A model reads references in place of saved keys, and writes them back. Where the file itself holds such a key, it goes
 * on holding it. Of a key with several lines the model was shown a reference on each.
 */
export function withOwnKeys(text: string, before: string, secrets: readonly Secret[]): string {
  let whole = text
  for (const { reference, value } of secrets) {
    if (!whole.includes(reference) || !before.includes(value)) continue
    const name = reference.replace(/[^\w\s]/g, "\\$&")
    whole = whole.replace(new RegExp(value.includes("\n") ? `(?:${name}\\s*\\n)*${name}` : name, "g"), () => value)
  }
  return whole
}
