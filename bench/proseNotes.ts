import { mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { root } from "../test/driver/folders.ts"

const NOT_PROSE =
  /licen[cs]e|changelog|changes|history|security|code_of|contributing|readme\.[a-z]{2}(?:-[a-z]+)?\.md|third|authors/i
const SHORTEST = 1000

/** The documentation of the installed packages, by names such as "undici ProxyAgent". */
function documentation(): ReadonlyMap<string, string> {
  const modules = join(root, "node_modules")
  const files = readdirSync(modules, { recursive: true, encoding: "utf8" }).filter(
    (file) => file.endsWith(".md") && !file.includes("node_modules") && !NOT_PROSE.test(file),
  )
  const notes = files.sort().flatMap((file): readonly [string, string][] => {
    const text = readFileSync(join(modules, file), "utf8")
    const [, name = "", path = ""] = /^(@[^/]+\/[^/]+|[^/]+)\/(.*)\.md$/.exec(file) ?? []
    const title = /^readme$/i.test(path)
      ? ""
      : ` ${path
          .replace(/\/readme$/i, "")
          .split("/")
          .at(-1)}`
    return text.length < SHORTEST ? [] : [[name.replace("/", " ") + title, text]]
  })
  return new Map(notes)
}

export function writeVault(folder: string, notes: Iterable<readonly [name: string, text: string]>): void {
  mkdirSync(folder, { recursive: true })
  for (const [name, text] of notes) writeFileSync(join(folder, `${name}.md`), text)
}

/** As many notes of a few paragraphs as wanted, each linked to another. */
export function* manyNotes(count: number): Generator<readonly [name: string, text: string]> {
  const sections = [...documentation().values()]
    .flatMap((text) => text.split(/\n(?=#)/))
    .filter((section) => section.length > 300)
  for (let number = 0; number < count; number++) {
    const text = sections[number % sections.length]!.slice(0, 4000)
    yield [`Note ${number}`, `${text}\n\nSee [[Note ${(number * 7) % count}]].\n`]
  }
}
