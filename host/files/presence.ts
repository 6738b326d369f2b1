import { randomUUID } from "node:crypto"
import { mkdirSync, readdirSync, rmSync } from "node:fs"
import { join } from "node:path"
import { lockFile } from "../instances/lockFile.ts"
import { readJson, writeJson } from "./jsonFile.ts"

type Texts = Readonly<Record<string, string>>

/** What the window of an instance is doing. While that lives, nobody else goes on with it. */
interface Doings {
  /** The ids of the answers that it writes. */
  readonly growing: readonly string[]
  /** The texts of the messages that wait there to be sent, by their chats. */
  readonly waiting: Texts
}

const NOTHING: Doings = { growing: [], waiting: {} }

/** Another instance may be looking at this very moment whether the lock is free. */
const LOCK_PATIENCE_MS = 1_000

/**
 * Tells the instances that work on one folder of each other: each has a file there, and a lock beside it that the system
 * frees when its process ends, however it ends.
 */
export class Presence {
  readonly #folder: string
  readonly #name = `${process.pid}-${randomUUID().slice(0, 8)}`
  readonly #unlock: (() => void) | null
  #doings = NOTHING
  #wasAlone = true

  constructor(folder: string) {
    this.#folder = folder
    mkdirSync(folder, { recursive: true })
    this.#unlock = lockIfPossible(this.#lockOf(this.#name))
    this.#write(NOTHING)
  }

  /**
   * The window has loaded, and does nothing yet. The answer is what waited in windows that are gone. It is kept here until
   * the new one has said what waits.
   */
  beginAnew(): Texts {
    const gone = this.#names().filter((name) => name !== this.#name && !this.#isAlive(name))
    const waiting = gone.map((name) => this.#read(name).waiting).reduce(withTextsBefore, this.#doings.waiting)
    this.#write({ growing: [], waiting })
    for (const name of gone) this.#remove(name)
    return waiting
  }

  noteGrowing(messageId: string): void {
    this.#write({ ...this.#doings, growing: [...this.#doings.growing, messageId] })
  }

  noteWaiting(waiting: Texts): void {
    if (Object.keys({ ...waiting, ...this.#doings.waiting }).length > 0) this.#write({ ...this.#doings, waiting })
  }

  growingElsewhere(): readonly string[] {
    const others = this.#others()
    // Whoever is told of them also has to hear when they grow no more.
    this.#wasAlone = others.length === 0
    return others.flatMap((name) => this.#read(name).growing)
  }

  isAlone(): boolean {
    return this.#others().length === 0
  }

  /** Whether the last of the others has ended since this was last asked. */
  hasBecomeAlone(): boolean {
    const wasAlone = this.#wasAlone
    this.#wasAlone = this.isAlone()
    return this.#wasAlone && !wasAlone
  }

  /** What waits stays for the next start. */
  end(): void {
    this.#unlock?.()
    if (Object.keys(this.#doings.waiting).length === 0) this.#remove(this.#name)
  }

  #others(): readonly string[] {
    return this.#names().filter((name) => name !== this.#name && this.#isAlive(name))
  }

  #names(): readonly string[] {
    return readdirSync(this.#folder).flatMap((file) => (file.endsWith(".json") ? file.slice(0, -".json".length) : []))
  }

  #isAlive(name: string): boolean {
    try {
      const unlock = lockFile(this.#lockOf(name))
      unlock?.()
      return unlock === null
    } catch {
      // Some network disks know no locks.
      return isRunning(Number.parseInt(name, 10))
    }
  }

  #read(name: string): Doings {
    return { ...NOTHING, ...readJson<Partial<Doings>>(this.#fileOf(name), NOTHING) }
  }

  #write(doings: Doings): void {
    this.#doings = doings
    writeJson(this.#fileOf(this.#name), doings)
  }

  #remove(name: string): void {
    for (const file of [this.#fileOf(name), this.#lockOf(name)]) rmSync(file, { force: true })
  }

  #fileOf(name: string): string {
    return join(this.#folder, `${name}.json`)
  }

  #lockOf(name: string): string {
    return join(this.#folder, `${name}.lock`)
  }
}

function lockIfPossible(file: string): (() => void) | null {
  try {
    return lockFile(file, LOCK_PATIENCE_MS)
  } catch {
    return null
  }
}

export function withTextsBefore(texts: Texts, first: Texts): Texts {
  const joined = Object.entries(first).map(([id, text]) => [id, [text, texts[id]].filter(Boolean).join("\n")])
  return { ...texts, ...Object.fromEntries(joined) }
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
