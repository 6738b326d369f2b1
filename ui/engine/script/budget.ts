import { ScriptStop } from "./signals.ts"
import { refuseHuge } from "./sizes.ts"

export interface ScriptLimits {
  readonly steps: number
  readonly ms: number
  readonly calls: number
  readonly logChars: number
}

const STEPS_PER_TEST = 1024
const STEPS_PER_PAUSE = 4096
/** What a built-in function makes at one stroke costs steps by its size. */
const ITEMS_PER_STEP = 512

/** What one run has used up. Whoever asks for more than there is gets a `ScriptStop`. */
export class ScriptBudget {
  steps = 0
  calls = 0
  readonly #limits: ScriptLimits
  readonly #deadline: number
  readonly #isAborted: () => boolean
  #nextTest = STEPS_PER_TEST
  #nextPause = STEPS_PER_PAUSE

  constructor(limits: ScriptLimits, isAborted: () => boolean) {
    this.#limits = limits
    this.#deadline = Date.now() + limits.ms
    this.#isAborted = isAborted
  }

  step(count = 1): void {
    this.steps += count
    if (this.steps > this.#limits.steps) {
      const steps = this.#limits.steps.toLocaleString()
      throw new ScriptStop(`the script ran past its ${steps}-step budget (an unbounded loop?)`)
    }
    if (this.steps < this.#nextTest) return
    this.#nextTest = this.steps + STEPS_PER_TEST
    if (Date.now() > this.#deadline) {
      throw new ScriptStop(`the script ran past its ${Math.round(this.#limits.ms / 1000)}s time limit`)
    }
    this.testAbort()
  }

  weigh(made: unknown): void {
    refuseHuge(made)
    const size = typeof made === "string" || Array.isArray(made) ? made.length : 0
    if (size >= ITEMS_PER_STEP) this.step(Math.floor(size / ITEMS_PER_STEP))
  }

  testAbort(): void {
    if (this.#isAborted()) throw new ScriptStop("the user stopped the turn")
  }

  toolCall(): void {
    if (this.calls >= this.#limits.calls) {
      throw new ScriptStop(`the script made more than ${this.#limits.calls} tool calls`)
    }
    this.testAbort()
    this.calls++
  }

  /** Lets the thread do other work now and then. */
  pauseIfDue = (): Promise<void> | undefined => {
    if (this.steps < this.#nextPause) return undefined
    this.#nextPause = this.steps + STEPS_PER_PAUSE
    return nextTask()
  }
}

/** Not a timer: those of a hidden window tick once a second. */
function nextTask(): Promise<void> {
  return new Promise((resolve) => {
    const { port1, port2 } = new MessageChannel()
    port1.onmessage = () => {
      port1.close()
      resolve()
    }
    port2.postMessage(null)
  })
}
