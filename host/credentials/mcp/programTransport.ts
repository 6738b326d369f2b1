import { once } from "node:events"
import { stripVTControlCharacters } from "node:util"
import type { JSONRPCMessage, ReadBuffer, Transport } from "@modelcontextprotocol/client"
import { endProcessTree, startProcess } from "../../processes/processTree.ts"
import type { Program, ProgramOptions } from "../../processes/startProgram.ts"

/** A server ends when its input does. */
const END_LIMIT_MS = 2000
const LAST_WORDS_CHARS = 600

interface ServerProgram {
  readonly command: string
  readonly args: readonly string[]
  readonly env: ProgramOptions["env"]
  /** Puts the pieces of its output together. */
  readonly messages: ReadBuffer
}

/** Speaks with a server through the input and the output of its process, one message a line. */
export class ProgramTransport implements Transport {
  onclose?: () => void
  onerror?: (error: Error) => void
  onmessage?: (message: JSONRPCMessage) => void
  readonly #server: ServerProgram
  #child: Program | undefined
  #isClosed = false
  #lastWords = ""

  constructor(server: ServerProgram) {
    this.#server = server
  }

  get pid(): number | null {
    return this.#child?.pid ?? null
  }

  /** The end of what the server has written beside its messages: why it has ended, as a rule. */
  get lastWords(): string {
    return stripVTControlCharacters(this.#lastWords).trim()
  }

  async start(): Promise<void> {
    const { command, args, env, messages } = this.#server
    const child = await startProcess(command, args, { env, stdio: ["pipe", "pipe", "pipe"] })
    this.#child = child
    child.stderr?.setEncoding("utf8").on("data", (text: string) => {
      this.#lastWords = (this.#lastWords + text).slice(-LAST_WORDS_CHARS)
    })
    child.stdin?.on("error", (error) => this.onerror?.(error))
    child.stdout?.on("data", (piece: Buffer) => {
      try {
        messages.append(piece)
      } catch (error) {
        this.onerror?.(error as Error) // it says far more than any answer is long
        void this.close()
      }
      while (this.#readMessage(messages));
    })
    child.once("close", () => {
      this.#child = undefined
      this.onclose?.()
    })
    if (this.#isClosed) await this.close()
  }

  /** False when no whole one has come. */
  #readMessage(messages: ReadBuffer): boolean {
    try {
      const message = messages.readMessage()
      if (message) this.onmessage?.(message)
      return message !== null
    } catch (error) {
      this.onerror?.(error as Error) // one line is no message; the next may be
      return true
    }
  }

  async send(message: JSONRPCMessage): Promise<void> {
    const input = this.#child?.stdin
    if (!input) throw new Error("The server has ended.")
    if (!input.write(`${JSON.stringify(message)}\n`)) await once(input, "drain")
  }

  async close(): Promise<void> {
    this.#isClosed = true
    const child = this.#child
    if (!child) return
    const closed = once(child, "close")
    child.stdin?.end()
    const limit = setTimeout(() => void endProcessTree(child.pid), END_LIMIT_MS)
    await closed
    clearTimeout(limit)
  }
}
