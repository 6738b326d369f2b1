import { randomBytes } from "node:crypto"

const lastsMs = 10 * 60_000

/** Values that a caller gets back for a secret token, for ten minutes at most and only while the server runs. */
export class Vouchers<Value> {
  readonly #now: () => number
  readonly #held = new Map<string, { readonly value: Value; readonly until: number }>()

  constructor(now: () => number) {
    this.#now = now
  }

  issue(value: Value): string {
    for (const [token, { until }] of this.#held) if (until <= this.#now()) this.#held.delete(token)
    const token = randomBytes(24).toString("base64url")
    this.#held.set(token, { value, until: this.#now() + lastsMs })
    return token
  }

  get(token: string): Value | null {
    const held = this.#held.get(token)
    return held && held.until > this.#now() ? held.value : null
  }

  drop(token: string): void {
    this.#held.delete(token)
  }
}
