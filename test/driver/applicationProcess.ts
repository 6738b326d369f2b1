import { type ChildProcess, fork } from "node:child_process"
import { once } from "node:events"
import { join } from "node:path"
import type { ProtocolMapping } from "devtools-protocol/types/protocol-mapping.js"

type Commands = ProtocolMapping.Commands

/** A running application and the messages to it. */
export class ApplicationProcess {
  readonly #child: ChildProcess
  readonly #waiting = new Map<number, { resolve(value: unknown): void; reject(reason: string): void }>()
  readonly #ended: Promise<unknown>
  #lastId = 0
  /** What the application has printed. */
  output = ""

  constructor(root: string, args: readonly string[], env: NodeJS.ProcessEnv) {
    const script = join(root, "test/driver/applicationProcess.mjs")
    this.#child = fork(script, args, { env, cwd: env.HOME, silent: true })
    this.#ended = once(this.#child, "exit")
    for (const stream of [this.#child.stdout, this.#child.stderr]) {
      stream?.on("data", (data) => {
        this.output += data
      })
    }
    this.#child.on("message", (message) => this.#settle(message as { id: number; value?: unknown; error?: string }))
    this.#child.once("exit", (code) => {
      const reason = `The application has ended with code ${code}.\n${this.output}`
      for (const { reject } of this.#waiting.values()) reject(reason)
      this.#waiting.clear()
    })
  }

  get isRunning(): boolean {
    return this.#child.connected
  }

  ask(command: string, ...args: unknown[]): Promise<unknown> {
    if (!this.isRunning) return Promise.reject(new Error(`The application has ended.\n${this.output}`))
    const id = ++this.#lastId
    // Made here, so that a failure shows the line of the test.
    const failure = new Error()
    return new Promise((resolve, fail) => {
      const reject = (reason: string) => fail(Object.assign(failure, { message: reason }))
      this.#waiting.set(id, { resolve, reject })
      this.#child.send({ id, command, args })
    })
  }

  devtools<Method extends keyof Commands>(
    method: Method,
    params?: Commands[Method]["paramsType"][0],
  ): Promise<Commands[Method]["returnType"]> {
    // The protocol's own description says what each method answers.
    return this.ask("devtools", method, params) as Promise<Commands[Method]["returnType"]>
  }

  async quit(): Promise<void> {
    if (!this.isRunning) return
    await this.ask("quit").catch(() => {})
    await this.#ended
  }

  /** As Ctrl+C does where the program that started the application passes it on as well. */
  async interrupt(): Promise<void> {
    // At once: a busy computer would make any pause between them a long one. Two of one kind might arrive as one.
    this.#child.kill("SIGINT")
    this.#child.kill("SIGTERM")
    await this.#ended
  }

  /** As a crash or a power cut would. */
  async kill(): Promise<void> {
    if (this.#child.exitCode === null && this.#child.signalCode === null) this.#child.kill("SIGKILL")
    await this.#ended
  }

  #settle({ id, value, error }: { id: number; value?: unknown; error?: string }): void {
    const waiting = this.#waiting.get(id)
    this.#waiting.delete(id)
    if (error === undefined) waiting?.resolve(value)
    else waiting?.reject(error)
  }
}
