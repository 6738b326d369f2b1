import { type Secret, withoutSecrets } from "../credentials/hiddenText.ts"

/**
 * A model reads references in place of saved keys, and writes them back. Where the file itself holds such a key, it goes
 * on holding it. What can't be put back surely, as a key that stands there in several forms, keeps the file as it was.
 */
export function withOwnKeys(text: string, before: string, secrets: readonly Secret[]): string {
  const meant = secrets.filter(({ reference }) => text.includes(reference))
  if (meant.length === 0) return text
  const shown = withoutSecrets(before, secrets)
  return [...new Set(meant.map(({ reference }) => reference))].reduce((whole, reference) => {
    const named = countOf(before, reference)
    const hidden = countOf(shown, reference) - named
    // A file may name a key itself, to be filled in later.
    if (hidden === 0) return whole
    // Pieces of a long key are secrets too: with the right one gone, nothing of it is left.
    const isWhole = ({ value }: Secret) => {
      // Within another key it was shown as that one.
      const longer = secrets.filter((other) => other.reference !== reference && other.value.includes(value))
      const apart = withoutSecrets(before, longer)
      return countOf(apart, value) === hidden && !withoutSecrets(apart.replaceAll(value, ""), meant).includes(reference)
    }
    const own = meant.find((secret) => secret.reference === reference && isWhole(secret))
    if (!own || named > 0) throw lossOf(reference)
    const name = reference.replace(/[^\w\s]/g, "\\$&")
    // The model was shown one on each line.
    const lines = own.value.split("\n").length
    const result = whole.replace(new RegExp(`(?:${name}\\s*\\n){${lines - 1}}${name}`, "g"), () => own.value)
    if (result.includes(reference)) throw lossOf(reference)
    return result
  }, text)
}

const lossOf = (reference: string): Error =>
  new Error(
    `Nothing was written: where you read ${reference}, the file holds the saved key itself, which this would take away. Use edit_file on passages beside it.`,
  )

const countOf = (text: string, part: string): number => text.split(part).length - 1
