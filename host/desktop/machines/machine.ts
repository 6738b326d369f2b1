import { rmSync } from "node:fs"
import { mkdir } from "node:fs/promises"
import { messageOf } from "../../../common/failure.ts"
import type { AgentMachine } from "../../../common/records/desktop.ts"
import type { ScreenDriver } from "../screen/driver.ts"
import { createX11Driver } from "../screen/x11Driver.ts"
import { furnish, startSandbox } from "./sandbox.ts"

interface MachineOptions {
  readonly id: string
  readonly name: string
  readonly folder: string
  readonly mayReach: (url: string) => boolean
  readonly onFailure: (error: string) => void
}

/** One desktop in a sandbox, from its start to its end. It never starts a second time. */
export class Machine {
  readonly id: string
  readonly name: string
  readonly driver: ScreenDriver
  /** Settles when it takes input, or has failed. */
  readonly started: Promise<void>
  state: AgentMachine["state"] = "starting"
  error = ""
  readonly #folder: string
  readonly #onFailure: (error: string) => void
  #closeNetwork: (() => void) | undefined

  constructor({ id, name, folder, mayReach, onFailure }: MachineOptions) {
    this.id = id
    this.name = name
    this.#folder = folder
    this.#onFailure = onFailure
    this.driver = createX11Driver(async () => {
      if (this.state !== "settling") throw new Error(this.error)
      return startSandbox(folder)
    })
    this.driver.onEvent(({ event }) => {
      if (event === "ended" && this.state === "ready") this.#fail("Its desktop has ended.")
    })
    this.started = this.#start(mayReach).catch((error) => this.#fail(messageOf(error)))
  }

  get listed(): AgentMachine {
    const { id, name, state, error } = this
    const waiting = state === "settling" && { waitingFor: ["Its screen and window manager are starting."] }
    return { id, name, state, ...waiting, ...(error && { error }) }
  }

  async #start(mayReach: MachineOptions["mayReach"]): Promise<void> {
    await mkdir(this.#folder, { recursive: true, mode: 0o700 })
    this.#closeNetwork = await furnish(this.#folder, mayReach)
    if (this.error) throw new Error(this.error)
    this.state = "settling"
    await this.driver.windows()
    if (!this.error) this.state = "ready"
  }

  #fail(error: string): void {
    if (!this.error) this.#onFailure(error)
    this.#discard(error)
  }

  /** At once, since an application that quits does not wait. */
  #discard(reason: string): void {
    this.error ||= reason
    this.state = "error"
    this.#closeNetwork?.()
    this.#closeNetwork = undefined
    rmSync(this.#folder, { recursive: true, force: true })
  }

  async stop(): Promise<void> {
    this.#discard("It was stopped.")
    await this.driver.stop()
    await this.started
  }
}
