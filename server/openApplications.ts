const firstWithinMs = 30_000
const unusedAfterMs = 5_000

interface Listener {
  /** The first application has come. */
  used(): void
  /** The last one has gone, and another may come. */
  left(): void
  /** None has come for a while. */
  unused(): void
}

/** Counts the applications that use this server. */
export class OpenApplications {
  readonly #listener: Listener
  #open = 0
  #timer: NodeJS.Timeout
  #closed = false

  constructor(listener: Listener) {
    this.#listener = listener
    this.#timer = setTimeout(() => listener.unused(), firstWithinMs)
  }

  /** Answers the function that ends the stay. */
  enter(): () => void {
    clearTimeout(this.#timer)
    if (++this.#open === 1 && !this.#closed) this.#listener.used()
    return () => {
      if (--this.#open > 0 || this.#closed) return
      this.#listener.left()
      this.#timer = setTimeout(() => this.#listener.unused(), unusedAfterMs)
    }
  }

  close(): void {
    this.#closed = true
    clearTimeout(this.#timer)
  }
}
