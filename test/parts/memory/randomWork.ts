import { existsSync, mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from "node:fs"
import type { Computer } from "./computers.ts"

/** Numbers between 0 and 1 that are the same for the same seed. */
export function randomFrom(seed: number): () => number {
  let state = seed * 48271 + 11
  return () => {
    state = (state * 48271) % 2147483647
    return state / 2147483647
  }
}

/** What people have written, a line each, without what they deleted knowingly. */
export class WrittenLines {
  readonly #lines = new Set<string>()
  #count = 0

  next(): string {
    const line = `line-${this.#count++}.`
    this.#lines.add(line)
    return line
  }

  forget(text: string): void {
    for (const line of text.match(/line-\d+\./g) ?? []) this.#lines.delete(line)
  }

  missingIn(texts: string): readonly string[] {
    return [...this.#lines].filter((line) => !texts.includes(line))
  }
}

interface Work {
  readonly computer: Computer
  readonly written: WrittenLines
  /** Names of files that another program holds. */
  readonly locked: Set<string>
  readonly random: () => number
}

/** One thing that somebody does on a computer. Answers what it was. */
export async function doSomething(work: Work): Promise<string> {
  const { computer, written, locked, random } = work
  const pick = <Item>(items: readonly Item[]): Item => items[Math.floor(random() * items.length)]!
  const names = Object.keys(computer.notes()).filter((name) => !locked.has(`${name}.md`))
  const newName = `Note ${Math.floor(random() * 12)}`
  const name = names.length > 0 ? pick(names) : undefined
  const chance = random()

  if (chance < 0.2 || !name) {
    if (existsSync(computer.fileOf(newName))) return "nothing"
    const text = written.next()
    if (random() < 0.5) writeFileSync(computer.fileOf(newName), text)
    else await computer.save(newName, text)
    return `made ${newName} with ${text}`
  }
  if (chance < 0.5) {
    const text = written.next()
    if (random() < 0.5) {
      writeFileSync(computer.fileOf(name), `${readFileSync(computer.fileOf(name), "utf8")}${text}\n`)
    } else {
      await computer.save(name, `${computer.notes()[name]}\n${text}`)
    }
    return `added ${text} to ${name}`
  }
  if (chance < 0.65) {
    if (existsSync(computer.fileOf(newName))) return "nothing"
    const isMoved = random() < 0.3
    const text = !isMoved && random() < 0.5 ? `\n${written.next()}` : ""
    if (isMoved) renameSync(computer.fileOf(name), computer.fileOf(newName))
    else await computer.save(newName, `${computer.notes()[name]}${text}`, { prevName: name })
    return `renamed ${name} to ${newName} with ${text}`
  }
  if (chance < 0.75) {
    written.forget(computer.notes()[name]!)
    if (random() < 0.5) rmSync(computer.fileOf(name))
    else await computer.remove(name)
    return `deleted ${name}`
  }
  if (chance < 0.85) {
    const away = `${computer.folder} away`
    renameSync(computer.folder, away)
    // Where a drive was, there may be nothing or an empty folder.
    const isEmpty = random() < 0.5
    if (isEmpty) mkdirSync(computer.folder)
    await computer.sync()
    rmSync(computer.folder, { recursive: true, force: true })
    renameSync(away, computer.folder)
    return `took the drive away${isEmpty ? ", leaving an empty folder" : ""}`
  }
  if (chance < 0.95) {
    locked.add(`${name}.md`)
    await computer.sync()
    const typed = random() < 0.5 ? written.next() : ""
    // The program that held it has changed it.
    if (typed) writeFileSync(computer.fileOf(name), `${readFileSync(computer.fileOf(name), "utf8")}${typed}\n`)
    locked.delete(`${name}.md`)
    return `held ${name} during a pass, then added ${typed}`
  }
  const pass = computer.sync()
  const text = written.next()
  await computer.save(name, `${computer.notes()[name]}\n${text}`)
  await pass
  return `added ${text} to ${name} during a pass`
}
