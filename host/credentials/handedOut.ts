import { partOf, type Secret, secretsOf, withoutSecrets } from "./hiddenText.ts"

/**
 * Secrets that left their store during this run, and the way to take them out of whatever comes back. It is held in
 * memory alone, and nothing ever leaves it: an old value may still be echoed after it was replaced.
 */
export class HandedOut {
  /** By name, the latest value first. */
  readonly #values = new Map<string, readonly string[]>()
  readonly #referenceTo: (name: string) => string
  #secrets: readonly Secret[] | undefined

  constructor(referenceTo: (name: string) => string) {
    this.#referenceTo = referenceTo
  }

  add(value: string, name: string): void {
    const known = this.#values.get(name) ?? []
    if (!value || known[0] === value) return
    this.#values.set(name, [value, ...known.filter((one) => one !== value)])
    this.#secrets = undefined
  }

  /** Whole values first, as one may also be the password within another. */
  get secrets(): readonly Secret[] {
    this.#secrets ??= this.#listed()
    return this.#secrets
  }

  #listed(): readonly Secret[] {
    const all = [...this.#values].flatMap(([name, values]) =>
      values.map((value, age) => {
        const reference = this.#referenceTo(name)
        return secretsOf(value, age === 0 ? reference : partOf(reference, `earlier ${age}`))
      }),
    )
    // Who read an old value before it was replaced knows it by the name that the new one has now.
    const former = [...this.#values].flatMap(([name, [, ...old]]) =>
      old.map((value) => ({ value: value.trim(), reference: this.#referenceTo(name) })),
    )
    return [...all.flatMap(([whole]) => whole ?? []), ...all.flatMap(([, ...parts]) => parts), ...former]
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
