import { asText, type JsonRecord } from "../../../common/json.ts"
import { getCredentials } from "../../credentials/index.ts"
import { normalizeName, SECRET_RE } from "../../credentials/signIns/signInReferences.ts"

/** The saved sign-ins that a text names. */
export function signInsIn(text: string): readonly string[] {
  return [...new Set([...text.matchAll(SECRET_RE)].map(([, name = ""]) => normalizeName(name)))]
}

/** What a browser step types. */
const typedBy = ({ type, text, value }: JsonRecord) =>
  ["fill", "keys", "type"].includes(asText(type).toLowerCase()) ? asText(text ?? value) : ""

export const typesSignIn = (step: JsonRecord): boolean => signInsIn(typedBy(step)).length > 0

/**
 * A step with the saved sign-ins filled in that it types. `allowed` are those on the task's sheet. For a sign-in that is
 * limited to one window, the page's title and host stand for that.
 */
export function withSignIns(step: JsonRecord, allowed: readonly string[], page: JsonRecord): JsonRecord {
  const unknown = signInsIn(typedBy(step)).find((name) => !allowed.includes(name))
  if (unknown !== undefined) throw new Error(`The task may not use the saved sign-in "${unknown}".`)
  const windowTitle = `${asText(page.title)} — ${new URL(asText(page.url)).host}`
  return { ...step, text: getCredentials().secretsVault.expand(typedBy(step), { windowTitle }).text }
}
