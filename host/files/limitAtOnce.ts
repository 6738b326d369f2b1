/** Lets only some pieces of work under the same key go on at once. The others wait for their turn. */
export class LimitAtOnce<Key extends string | number> {
  readonly #most: number
  readonly #running = new Map<Key, number>()
  readonly #waiting = new Map<Key, (() => void)[]>()

  constructor(most: number) {
    this.#most = most
  }

  async run<T>(keys: readonly Key[], work: () => Promise<T>): Promise<T> {
    // Always in the same order, so that no two wait for each other.
    const own = [...new Set(keys)].sort()
    for (const key of own) await this.#enter(key)
    try {
      return await work()
    } finally {
      for (const key of own) this.#leave(key)
    }
  }

  async #enter(key: Key): Promise<void> {
    const running = this.#running.get(key) ?? 0
    if (running < this.#most) this.#running.set(key, running + 1)
    else await new Promise<void>((resolve) => this.#waiting.set(key, [...(this.#waiting.get(key) ?? []), resolve]))
  }

  #leave(key: Key): void {
    const [next, ...others] = this.#waiting.get(key) ?? []
    if (others.length > 0) this.#waiting.set(key, others)
    else this.#waiting.delete(key)
    // It takes over the place.
    if (next) next()
    else if (this.#running.get(key) === 1) this.#running.delete(key)
    else this.#running.set(key, this.#running.get(key)! - 1)
  }
}
