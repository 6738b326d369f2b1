import { existsSync } from "node:fs"
import { extname, join } from "node:path"

/** The file or folder name of a new playbook, before it is made unique. */
export const slugifyPlaybook = (name: unknown): string =>
  String(name ?? "")
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, "-")
    .replace(/^-|-$/g, "")
    .slice(0, 48) || "playbook"

export function uniquePlaybookSlug(folder: string, base: string): string {
  const isTaken = (slug: string) => existsSync(join(folder, `${slug}.md`)) || existsSync(join(folder, slug))
  const names = [base, ...Array.from({ length: 998 }, (_, index) => `${base}-${index + 2}`)]
  return names.find((slug) => !isTaken(slug)) ?? `${base}-${Date.now()}`
}

/** A title from a file or folder name. */
export const prettify = (name: string): string =>
  withoutMd(name)
    .replace(/[-_]/g, " ")
    .replace(/(?<![\p{L}\p{N}])[\p{L}\p{N}]/gu, (first) => first.toUpperCase())

export const withoutMd = (name: string): string => name.replace(/\.md$/i, "")

/** The name itself or, when it is among the used ones, with the first number that is free. Marks the answer as used. */
export function takeName(name: string, used: Set<string>): string {
  const extension = extname(name)
  const stem = name.slice(0, name.length - extension.length)
  let free = name
  for (let number = 2; used.has(free.toLowerCase()); number++) free = `${stem}-${number}${extension}`
  used.add(free.toLowerCase())
  return free
}
