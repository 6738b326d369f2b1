import { type Dirent, lstatSync, readdirSync, statSync } from "node:fs"
import { join } from "node:path"
import { insideRoot, realPlaceInThread } from "../../files/guards.ts"

const neverListed = new Set(["node_modules", ".git"])

interface ListedEntry {
  readonly name: string
  readonly type: "dir" | "file"
  readonly size?: number
}

// By their codes, Ö and Ç would stand behind z.
export const inAlphabet = new Intl.Collator()

/** For a thread of its own, since a folder may hold very many files. Answers JSON, which is quickly handed over. */
export function listFolder(folder: string, confinedTo?: string): string {
  const entries = readdirSync(folder, { withFileTypes: true }).filter(({ name }) => !neverListed.has(name))
  const listed = entries.map((entry) => describeEntry(entry, join(folder, entry.name), confinedTo))
  return JSON.stringify(listed.sort((a, b) => inAlphabet.compare(a.name, b.name)))
}

function describeEntry(entry: Dirent, path: string, confinedTo?: string): ListedEntry {
  const { name } = entry
  if (entry.isDirectory()) return { name, type: "dir" }
  try {
    // A link is listed as what it leads to, if the tool may follow it.
    const mayFollow = entry.isSymbolicLink() && (!confinedTo || insideRoot(confinedTo, realPlaceInThread(path)))
    if (entry.isSymbolicLink() && !mayFollow) return { name, type: "file" }
    const found = mayFollow ? statSync(path) : lstatSync(path)
    return found.isDirectory() ? { name, type: "dir" } : { name, type: "file", size: found.size }
  } catch {
    return { name, type: "file" }
  }
}
