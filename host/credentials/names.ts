import { comparedLabel } from "../../common/comparedLabel.ts"
import { fnv1a } from "../../common/hash.ts"

const GROUP_RE = /^[a-z0-9][a-z0-9_-]{0,39}$/
const VAR_RE = /^[A-Za-z_][A-Za-z0-9_]{0,63}$/

/** The form of the ids of key groups and of the names of sign-ins. */
export const isSlug = (text: unknown): text is string => typeof text === "string" && GROUP_RE.test(text)

/** Whether scripts can read a value under this name from their environment. */
export const isVarName = (text: string): boolean => VAR_RE.test(text)

/** Whether a variable of this name holds a key, and not what the key is for. */
export const isKeyName = (name: string): boolean =>
  /(?:key|token|secret|pass|password|phrase|mnemonic|pwd?|credentials?)(?:_id|_?\d+)?$/i.test(name)

/** Whether it says where a key is sent. */
export const isAddressName = (name: string): boolean =>
  /^[a-z\d]+_(?:ur[il]|host|server|base|(?:\w+_)?(?:(?:base|api|server)_?ur[il]|api_?base|endpoint(?:_ur[il])?(?:_\w+)?))$/i.test(
    name,
  )

/** Whether both variables belong to one service, as an address and its key do. */
export const isBeside = (name: string, other: string): boolean => name.split("_", 1)[0] === other.split("_", 1)[0]

/**
 * The id under which an entry with this label is saved: that of the entry that has it already, or else a new one. ""
 * when nobody could read the label. `labels` are those of all entries, by their ids.
 */
export function idFor(label: string, labels: ReadonlyMap<string, string>): string {
  for (const [id, saved] of labels) if (comparedLabel(saved) === comparedLabel(label)) return id
  if (!/[\p{L}\p{N}\p{So}]/u.test(label)) return ""
  const slug = slugify(label)
  const isWhole = !/(?![\p{Script=Latin}0-9])[\p{L}\p{N}]/u.test(label)
  if (slug && isWhole && !labels.has(slug)) return slug
  // Ids hold few letters. What they leave out tells the mail from the bank.
  const mark = (fnv1a(comparedLabel(label)) >>> 0).toString(36)
  return slug ? `${slug.slice(0, 32)}-${mark}` : mark
}

/** What the letters of an id can hold of a label. */
function slugify(label: string): string {
  const slug = label
    .trim()
    .toLowerCase()
    .replace(/['’]/g, "")
    .replace(/[^a-z0-9]+/g, "-")
    .replace(/^-+|-+$/g, "")
    .slice(0, 40)
    .replace(/-+$/, "")
  return isSlug(slug) ? slug : ""
}

/** The host name in what a person typed as a service's address. */
export function normalizeHost(typed: string): string {
  const text = typed.trim().toLowerCase()
  return (
    hostFromValue(text) ||
    text
      .replace(/^(\*\.|\.)/, "")
      .replace(/\/.*$/s, "")
      .replace(/:\d+$/, "")
      .slice(0, 120)
  )
}

/** The host name of a value that is a web address, else "". */
export function hostFromValue(value: string): string {
  const text = value.trim()
  return /^https?:\/\//i.test(text) && URL.canParse(text) ? new URL(text).hostname : ""
}

/** Whether keys of this scope may go to the host: the scope itself and everything below it. */
export function hostAllowed(host: string, scope: string): boolean {
  const bare = (text: string) => text.toLowerCase().replace(/\.$/, "")
  const destination = bare(host)
  const allowed = bare(scope).replace(/^(\*\.|\.)/, "")
  return destination !== "" && allowed !== "" && (destination === allowed || destination.endsWith(`.${allowed}`))
}
