import { StringDecoder } from "node:string_decoder"

const KEPT_LENGTH = 400_000
const HALF = KEPT_LENGTH / 2

/** The output of a command however much it writes: its beginning and its end. */
export class CommandOutput {
  #start = ""
  #end = ""
  #length = 0

  /** For one stream of the command, whose characters may be cut anywhere. */
  writer(): (bytes: Buffer) => void {
    const decoder = new StringDecoder()
    return (bytes) => this.#add(decoder.write(bytes))
  }

  #add(text: string): void {
    this.#length += text.length
    const room = HALF - this.#start.length
    if (room > 0) this.#start += text.slice(0, room)
    this.#end += text.slice(Math.max(0, room))
    if (this.#end.length > 2 * HALF) this.#end = this.#end.slice(-HALF)
  }

  toString(): string {
    const left = this.#length - KEPT_LENGTH
    if (left <= 0) return this.#start + this.#end
    return `${this.#start}\n\n…[${left} characters left out]…\n\n${this.#end.slice(-HALF)}`
  }
}
