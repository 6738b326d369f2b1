import { readFile } from "node:fs/promises"
import { join } from "node:path"

const FRONTMATTER = /^\uFEFF?---\r?\n(?:.*\r?\n)*?---\r?\n/

/**
 * The catalogue of what the application can do, and the folder in which every model, also one in a terminal, finds a
 * page about each entry.
 */
export async function readCapabilities(dir: string): Promise<{ readonly index: string; readonly dir: string }> {
  try {
    const text = await readFile(join(dir, "index.md"), "utf8")
    return { index: text.replace(FRONTMATTER, "").trim(), dir }
  } catch {
    return { index: "", dir: "" }
  }
}
