import { appendFileSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs"
import { join } from "node:path"

/**
 * Tells the instances that work on one folder of each other: each has a file there that is named after its process and
 * holds the ids of the answers that its window writes.
 */
export class Presence {
  readonly #folder: string
  #wasAlone = true

  constructor(folder: string) {
    this.#folder = folder
    mkdirSync(folder, { recursive: true })
    for (const name of readdirSync(folder)) if (!isRunning(Number(name))) rmSync(join(folder, name), { force: true })
    this.beginAnew()
  }

  /** The window has loaded, and writes nothing yet. */
  beginAnew(): void {
    writeFileSync(this.#own, "")
  }

  noteGrowing(messageId: string): void {
    appendFileSync(this.#own, `${messageId}\n`)
  }

  growingElsewhere(): readonly string[] {
    const others = this.#others()
    // Whoever is told of them also has to hear when they grow no more.
    this.#wasAlone = others.length === 0
    return others.flatMap((name) => readFileSync(join(this.#folder, name), "utf8").split("\n").filter(Boolean))
  }

  /** Whether the last of the others has ended since this was last asked. */
  hasBecomeAlone(): boolean {
    const wasAlone = this.#wasAlone
    this.#wasAlone = this.#others().length === 0
    return this.#wasAlone && !wasAlone
  }

  end(): void {
    rmSync(this.#own, { force: true })
  }

  get #own(): string {
    return join(this.#folder, String(process.pid))
  }

  #others(): readonly string[] {
    return readdirSync(this.#folder).filter((name) => name !== String(process.pid) && isRunning(Number(name)))
  }
}

export function isRunning(pid: number): boolean {
  try {
    process.kill(pid, 0)
    return true
  } catch (error) {
    // Another user's process is one, too.
    return (error as NodeJS.ErrnoException).code === "EPERM"
  }
}
