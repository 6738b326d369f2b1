import { isSlug } from "../names.ts"

/** `{{secret:name}}` and `{{secret:name.user}}`, forgiving about blanks and case so that a slip is not typed out. */
export const SECRET_RE = /\{\{\s*secret\s*:\s*([a-z0-9_-]{1,40})(?:\s*\.\s*(user|username|email))?\s*\}\}/gi

export const signInReference = (name: string): string => `{{secret:${name}}}`

/** "" for what no sign-in can be called. */
export function normalizeName(raw: string): string {
  const name = raw.trim().toLowerCase()
  return isSlug(name) ? name : ""
}

export const hasSecretRef = (text: string): boolean => text.search(SECRET_RE) >= 0

/** Whether a reference in the text stands for a password, and not only for a username. */
export const namesPassword = (text: string): boolean => [...text.matchAll(SECRET_RE)].some(([, , suffix]) => !suffix)

/** A reference that is not filled in; the sentence is for the model. */
export class SecretRefusal extends Error {
  readonly secretRefusal = true
}
