const lookEveryMs = 1_000
/** A model that thinks may be silent too. From then on nobody can tell whether an answer will come. */
const silentMs = 20_000

/** While a model gives no answer, says why, and ends the question as soon as nobody wants to wait any longer. */
export class AnswerWait {
  readonly #tell: (reason: string | null) => void
  readonly #end = new AbortController()
  readonly #clock = setInterval(() => this.#look(), lookEveryMs)
  #failure: string | null = null
  #heardAt = Date.now()
  #isTold = false

  /** `tell` hears the reason again and again, and null once the wait is over. It fails when there is to be no waiting. */
  constructor(tell: (reason: string | null) => void) {
    this.#tell = tell
  }

  /** Aborted with what `tell` has failed with. */
  get signal(): AbortSignal {
    return this.#end.signal
  }

  /** A try has failed, and another one follows. */
  failed(reason: string): void {
    this.#failure = reason
    this.#look()
  }

  /** Something of an answer has come. */
  heard(): void {
    this.#heardAt = Date.now()
    this.#failure = null
    if (this.#isTold) this.#tell(null)
    this.#isTold = false
  }

  over(): void {
    clearInterval(this.#clock)
    if (this.#isTold) this.#tell(null)
  }

  #look(): void {
    const reason = this.#failure ?? (Date.now() - this.#heardAt > silentMs ? "no answer yet" : null)
    if (!reason || this.#end.signal.aborted) return
    this.#isTold = true
    try {
      this.#tell(`Waiting for the model provider: ${reason}`)
    } catch (refusal) {
      this.#end.abort(refusal)
    }
  }
}
