import { type Secret, secretsOf, withoutSecrets } from "./hiddenText.ts"

/**
 * Secrets that left their store during this run, and the way to take them out of whatever comes back. It is held in
 * memory alone, and nothing ever leaves it: an old value may still be echoed after it was replaced.
 */
export class HandedOut {
  readonly #secrets = new Map<string, Secret>()
  /** Names of users, databases and projects. A password that says no more is none, wherever it is saved. */
  readonly #names = new Set<string>()
  readonly #referenceTo: (name: string) => string

  constructor(referenceTo: (name: string) => string) {
    this.#referenceTo = referenceTo
  }

  add(value: string, name: string): void {
    const reference = this.#referenceTo(name)
    const known = this.#secrets.get(value.trim())
    if (!value || known?.reference === reference) return
    // Two names may have one value, and a model may have read either.
    const others = known ? [known.reference, ...known.otherReferences].filter((one) => one !== reference) : []
    for (const secret of secretsOf(value, reference, others))
      if (!secret.partOf) this.#secrets.set(secret.value, { ...secret, partOf: known?.partOf })
      else if (!this.#secrets.has(secret.value)) this.#secrets.set(secret.value, secret)
  }

  /** A value without a secret in it. */
  addOpen(value: string, name: string): void {
    if (/(?:user|name|db|database|project)$/i.test(name)) this.#names.add(value.trim())
    for (const [, password = ""] of value.matchAll(/\/\/[^\s/:]*:([^\s/]+)@/g)) this.#names.add(password)
  }

  get secrets(): readonly Secret[] {
    return [...this.#secrets.values()].filter(({ value }) => !this.#names.has(value))
  }

  /** A copy in which every secret is replaced by its reference; the input itself while there is none. */
  redact<T>(input: T): T {
    const { secrets } = this
    const walk = (value: unknown, member: string): unknown => {
      if (typeof value === "string") return isPicture(member) ? value : withoutSecrets(value, secrets)
      if (Array.isArray(value)) return value.map((entry) => walk(entry, ""))
      if (typeof value !== "object" || value === null) return value
      return Object.fromEntries(Object.entries(value).map(([name, field]) => [name, walk(field, name)]))
    }
    return secrets.length === 0 ? input : (walk(input, "") as T)
  }
}

const isPicture = (member: string) => member === "screenshot" || member === "dataUrl"
