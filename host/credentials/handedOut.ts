/**
 * Secrets that left their store during this run, and the way to take them out of whatever comes back. It is held in
 * memory alone, and nothing ever leaves it: an old value may still be echoed after it was replaced.
 */
export class HandedOut {
  readonly #names = new Map<string, string>()
  readonly #referenceTo: (name: string) => string

  constructor(referenceTo: (name: string) => string) {
    this.#referenceTo = referenceTo
  }

  add(value: string, name: string): void {
    if (value) this.#names.set(value, name)
  }

  /** A copy in which every secret is replaced by its reference; the input itself while there is none. */
  redact<T>(input: T): T {
    return this.#names.size === 0 ? input : (this.#walk(input, "") as T)
  }

  #walk(value: unknown, member: string): unknown {
    if (typeof value === "string") return isPicture(value, member) ? value : this.#scrub(value)
    if (Array.isArray(value)) return value.map((entry) => this.#walk(entry, ""))
    if (typeof value !== "object" || value === null) return value
    return Object.fromEntries(Object.entries(value).map(([name, field]) => [name, this.#walk(field, name)]))
  }

  #scrub(text: string): string {
    let clean = text
    for (const [secret, name] of this.#names) {
      // A function, because "$" has a meaning in a replacement text.
      if (clean.includes(secret)) clean = clean.replaceAll(secret, () => this.#referenceTo(name))
    }
    return clean
  }
}

const BASE64_ADDRESS = /^data:[\w.+-]+\/[\w.+-]+;base64,[A-Za-z0-9+/]*={0,2}$/

// Base64 cannot hold the plain value, and searching megabytes of it for every secret takes long.
const isPicture = (text: string, member: string) =>
  member === "screenshot" || member === "dataUrl" || BASE64_ADDRESS.test(text)
