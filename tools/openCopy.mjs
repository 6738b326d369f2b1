// What an open window runs on: the build as it was at its start, so that a later build takes nothing away from it.
import { copyFile, link, mkdir, mkdtemp, readdir, rm, symlink } from "node:fs/promises"
import { join } from "node:path"
import { root } from "./root.mjs"

const copies = join(root, "dist", "open")
/** Started by command-line agents too, which need it in one place. */
const shared = join("host", "mcp")

/** Answers the folder of this process's own copy. Links cost no room, and a build replaces files without changing them. */
export async function makeOpenCopy() {
  await mkdir(copies, { recursive: true })
  const copy = await mkdtemp(join(copies, `${process.pid}-`))
  await Promise.all(["host", "server", "ui"].map((program) => linkFolder(join(root, "dist"), copy, program)))
  return copy
}

async function linkFolder(from, to, folder) {
  if (folder === shared) return symlink(join(from, folder), join(to, folder), "junction")
  await mkdir(join(to, folder), { recursive: true })
  const entries = await readdir(join(from, folder), { withFileTypes: true })
  await Promise.all(
    entries.map((entry) => {
      const path = join(folder, entry.name)
      if (entry.isDirectory()) return linkFolder(from, to, path)
      const [there, here] = [join(from, path), join(to, path)]
      // Some disks know no links.
      return link(there, here).catch(() => copyFile(there, here))
    }),
  )
}

/** Those of applications that have ended. */
export async function removeOldCopies() {
  const names = await readdir(copies).catch(() => [])
  const old = names.filter((name) => !isRunning(Number.parseInt(name, 10)))
  await Promise.all(old.map((name) => rm(join(copies, name), { recursive: true, force: true }).catch(() => {})))
}

function isRunning(pid) {
  try {
    process.kill(pid, 0)
    return true
  } catch (error) {
    return error.code === "EPERM"
  }
}
