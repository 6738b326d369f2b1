// Remembers from which state of which files a step was last done, so that it is done again only after a change.
import { createHash } from "node:crypto"
import { mkdir, readdir, readFile, stat, writeFile } from "node:fs/promises"
import { join } from "node:path"
import { root } from "./root.mjs"

const memory = (step) => join(root, "dist", ".inputs", step)

/** One text for the state of all files in these folders; files that tests alone use don't count. */
export async function inputsOf(paths) {
  const hash = createHash("sha256")
  for (const path of paths) {
    for (const file of await filesIn(path)) {
      const { size, mtimeMs } = await stat(join(root, file))
      hash.update(`${file} ${size} ${mtimeMs}\n`)
    }
  }
  return hash.digest("hex")
}

export async function isUnchanged(step, inputs) {
  return (await rememberedInputs(step)) === inputs
}

export const rememberedInputs = (step) => readFile(memory(step), "utf8").catch(() => "")

export async function rememberInputs(step, inputs) {
  await mkdir(join(root, "dist", ".inputs"), { recursive: true })
  await writeFile(memory(step), inputs)
}

async function filesIn(path) {
  if (!(await stat(join(root, path))).isDirectory()) return [path]
  const entries = await readdir(join(root, path), { withFileTypes: true })
  const nested = await Promise.all(
    entries.map((entry) => {
      const child = `${path}/${entry.name}`
      if (entry.isDirectory()) return filesIn(child)
      return entry.isFile() && !/\.test\.tsx?$/.test(entry.name) ? [child] : []
    }),
  )
  return nested.flat().sort()
}
