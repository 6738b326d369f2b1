/** What a tool's sign-in wants. */
export type SignInWish =
  | { readonly kind: "address"; readonly url: string }
  /** The code that the user finds in the browser. */
  | { readonly kind: "code" }
  /** A key press, to go on. */
  | { readonly kind: "confirmation" }

const KEPT_CHARS = 8000
const CODE_CHARS = 200
const CONFIRMATION_CHARS = 60

const CODE_RE = /paste.{0,20}code|enter.{0,20}code|verification code|authorization code|paste.{0,10}here|code\s*:?\s*$/i
const QUESTION = /\?\s*\([yY]\/[nN]\)\s*$/

/** Reads what a tool says while somebody signs in. The address and the code are asked for once. */
export class SignInOutput {
  readonly #markers: readonly string[]
  #output = ""
  /** What has been said since a question was last answered. */
  #unanswered = ""
  #hasAddress = false
  #hasAskedForCode = false
  #waitsForCode = false

  constructor(markers: readonly string[]) {
    this.#markers = markers
  }

  take(text: string): readonly SignInWish[] {
    this.#output = (this.#output + text).slice(-KEPT_CHARS)
    this.#unanswered = (this.#unanswered + text).slice(-CODE_CHARS)
    // The end of the output may be half an address.
    return [...this.#address(/https?:\/\/[^\s'"]+(?=[\s'"])/gi), ...this.#code(), ...this.#confirmation()]
  }

  /** Nothing more has arrived for a moment, so what was said last is complete. */
  settle(): readonly SignInWish[] {
    return this.#address(/https?:\/\/[^\s'"]+/gi)
  }

  /** The user has given the code. */
  codeSent(): void {
    this.#waitsForCode = false
  }

  #address(pattern: RegExp): readonly SignInWish[] {
    if (this.#hasAddress) return []
    const isSignIn = (url: string) => this.#markers.some((marker) => url.toLowerCase().includes(marker))
    const url = this.#output.match(pattern)?.find(isSignIn)
    if (!url) return []
    this.#hasAddress = true
    return [{ kind: "address", url }]
  }

  #code(): readonly SignInWish[] {
    if (this.#hasAskedForCode || !CODE_RE.test(this.#output.slice(-CODE_CHARS))) return []
    this.#hasAskedForCode = true
    this.#waitsForCode = true
    return [{ kind: "code" }]
  }

  #confirmation(): readonly SignInWish[] {
    if (this.#waitsForCode) return []
    const isAsked = QUESTION.test(this.#unanswered) || /press enter/i.test(this.#unanswered.slice(-CONFIRMATION_CHARS))
    if (!isAsked) return []
    this.#unanswered = ""
    return [{ kind: "confirmation" }]
  }
}
