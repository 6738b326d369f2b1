// What the system's own package manager can install without asking anybody.
import { existsSync } from "node:fs"
import { delimiter, join } from "node:path"
import { run } from "./run.mjs"
import { missingPackages } from "./testPrograms.mjs"

const managers = [
  {
    program: "apt-get",
    steps: (names) => [["update"], ["install", "-y", ...names]],
    compiler: ["make", "g++", "python3"],
  },
  { program: "dnf", steps: (names) => [["install", "-y", ...names]], compiler: ["make", "gcc-c++", "python3"] },
  { program: "pacman", steps: (names) => [["-Sy", "--noconfirm", ...names]], compiler: ["make", "gcc", "python"] },
]

export const installBrowser = () => install("Chromium, in which Pelmora draws its window", () => ["chromium"])
export const installCompiler = () => install("a compiler for the database library", ({ compiler }) => compiler)

/** Their names are Debian's. What they only recommend would be several times as much. */
export async function installTestPrograms() {
  const missing = missingPackages()
  if (missing.length === 0 || !isOnPath("apt-get")) return
  await install("the programs that the tests drive", () => ["--no-install-recommends", ...missing])
}

let last = Promise.resolve()

/** One after the other: a package manager locks out a second one. */
function install(purpose, packagesOf) {
  last = last.then(() => installNow(purpose, packagesOf))
  return last
}

/** Does nothing where there is no such package manager, or no right to use it. */
async function installNow(purpose, packagesOf) {
  const manager = managers.find(({ program }) => isOnPath(program))
  const isAdministrator = process.getuid?.() === 0
  if (!manager || !(isAdministrator || isOnPath("sudo"))) return
  console.log(`Installing ${purpose}…`)
  for (const step of manager.steps(packagesOf(manager))) {
    const command = isAdministrator ? [manager.program, ...step] : ["sudo", "-n", manager.program, ...step]
    await run(command, { env: { DEBIAN_FRONTEND: "noninteractive" }, show: "failure" })
  }
}

function isOnPath(program) {
  return (process.env.PATH ?? "").split(delimiter).some((folder) => existsSync(join(folder, program)))
}
