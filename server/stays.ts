const firstWithinMs = 30_000
const unusedAfterMs = 5_000

/** Counts the applications that use this server, and tells when none is left. */
export class Stays {
  readonly #unused: () => void
  #open = 0
  #timer: NodeJS.Timeout
  #closed = false

  constructor(unused: () => void) {
    this.#unused = unused
    this.#timer = setTimeout(unused, firstWithinMs)
  }

  /** Answers the function that ends the stay. */
  enter(): () => void {
    this.#open++
    clearTimeout(this.#timer)
    return () => {
      if (--this.#open === 0 && !this.#closed) this.#timer = setTimeout(this.#unused, unusedAfterMs)
    }
  }

  close(): void {
    this.#closed = true
    clearTimeout(this.#timer)
  }
}
