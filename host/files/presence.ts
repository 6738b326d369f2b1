import { mkdirSync, readdirSync, rmSync, writeFileSync } from "node:fs"
import { join } from "node:path"

/** Tells the instances that work on one folder of each other: each has a file there that is named after its process. */
export class Presence {
  readonly #folder: string
  #wasAlone = true

  constructor(folder: string) {
    this.#folder = folder
    mkdirSync(folder, { recursive: true })
    for (const name of readdirSync(folder)) if (!isRunning(Number(name))) rmSync(join(folder, name), { force: true })
    writeFileSync(join(folder, String(process.pid)), "")
  }

  /** Whether the last of the others has ended since this was last asked. */
  hasBecomeAlone(): boolean {
    const wasAlone = this.#wasAlone
    this.#wasAlone = readdirSync(this.#folder).every((name) => name === String(process.pid) || !isRunning(Number(name)))
    return this.#wasAlone && !wasAlone
  }

  end(): void {
    rmSync(join(this.#folder, String(process.pid)), { force: true })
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
