import { StringDecoder } from "node:string_decoder"
import { HiddenText, reachOf, type Secret } from "../credentials/hiddenText.ts"

const KEPT_LENGTH = 400_000

/** The output of a command however much it writes: its beginning and its end, without the secrets that it prints. */
export class CommandOutput {
  readonly #secrets: readonly Secret[]
  readonly #half: number
  /** A half, and what belongs to a secret that reaches over its edge. */
  readonly #part: number
  #start = ""
  #end = ""
  #length = 0

  constructor(secrets: readonly Secret[], keptLength = KEPT_LENGTH) {
    this.#secrets = secrets
    this.#half = keptLength / 2
    this.#part = this.#half + reachOf(secrets)
  }

  /** How many characters are left out of its middle. */
  get left(): number {
    return Math.max(0, this.#length - 2 * this.#half)
  }

  /** For one stream of the command, whose characters may be cut anywhere. */
  writer(): (bytes: Buffer) => void {
    const decoder = new StringDecoder()
    return (bytes) => this.#add(decoder.write(bytes))
  }

  #add(text: string): void {
    this.#length += text.length
    const room = this.#part - this.#start.length
    if (room > 0) this.#start += text.slice(0, room)
    this.#end += text.slice(Math.max(0, room))
    if (this.#end.length > 2 * this.#part) this.#end = this.#end.slice(-this.#part)
  }

  toString(): string {
    const [left, half] = [this.left, this.#half]
    if (left === 0) return new HiddenText(this.#start + this.#end, this.#secrets).slice()
    const end = this.#end.length < this.#part ? this.#start + this.#end : this.#end
    const [first, last] = [this.#start, end].map((text) => new HiddenText(text, this.#secrets))
    return `${first!.slice(0, half)}\n\n…[${left} characters left out]…\n\n${last!.slice(end.length - half)}`
  }
}
