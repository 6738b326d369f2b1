import { type Secret, withoutSecrets } from "../credentials/hiddenText.ts"

/**
 * A model reads references in place of saved keys, and writes them back. Where the file itself holds such a key, it goes
 * on holding it. A key that stands there in another form can't be put back, so the file stays as it was.
 */
export function withOwnKeys(text: string, before: string, secrets: readonly Secret[]): string {
  const meant = secrets.filter(({ reference }) => text.includes(reference))
  let whole = text
  for (const { reference, value } of meant.filter((secret) => !isPart(secret, secrets))) {
    if (!before.includes(value)) continue
    const name = reference.replace(/[^\w\s]/g, "\\$&")
    // The model was shown one on each line.
    const lines = value.split("\n").length
    whole = whole.replace(new RegExp(`(?:${name}\\s*\\n){${lines - 1}}${name}`, "g"), () => value)
  }
  const left = meant.find(({ reference }) => whole.includes(reference))
  if (left && withoutSecrets(before, secrets).includes(left.reference))
    throw new Error(
      `Nothing was written: where you read ${left.reference}, the file holds the saved key itself, which this would take away. Use edit_file on passages beside it.`,
    )
  return whole
}

/** Long keys are also hidden piece by piece. */
const isPart = ({ reference, value }: Secret, secrets: readonly Secret[]): boolean =>
  secrets.some((one) => one.reference === reference && one.value.length > value.length && one.value.includes(value))
