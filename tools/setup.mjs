// What every command does first: whatever a fresh clone, or the last change, lacks. Says each step that takes time.
import { spawn } from "node:child_process"
import { existsSync } from "node:fs"
import { readFile } from "node:fs/promises"
import { delimiter, join } from "node:path"
import { inputsOf, isUnchanged, rememberInputs } from "./inputs.mjs"
import { root } from "./root.mjs"

/** Ends the command with one sentence when something is missing that cannot be had from here. */
export async function setUp({ build = true } = {}) {
  requireNode()
  await installPackages()
  await copyVendorFiles()
  if (build) {
    const { buildAll } = await import("./build.mjs")
    const built = await buildAll().catch((error) => giveUp(error.message))
    if (built.length > 0) console.log(`Built ${built.join(", ")}.`)
  }
  return { browser: await findOrInstallBrowser() }
}

export function giveUp(sentence) {
  console.error(sentence)
  process.exit(1)
}

function requireNode() {
  const [major, minor] = process.versions.node.split(".").map(Number)
  if (major < 20 || (major === 20 && minor < 19)) {
    giveUp(`Pelmora needs Node.js 20.19 or newer; this is ${process.versions.node}.`)
  }
}

async function installPackages() {
  const wanted = await lockedPackages("package-lock.json")
  const installed = await lockedPackages("node_modules/.package-lock.json").catch(() => ({}))
  const isInstalled = ([folder, { version, optional, link }]) =>
    !folder.includes("node_modules/") || optional || link || installed[folder]?.version === version
  if (Object.entries(wanted).every(isInstalled)) return
  console.log("Installing packages…")
  if ((await run("npm", ["ci"])) !== 0) giveUp("The packages could not be installed; npm says why above.")
}

async function lockedPackages(file) {
  return JSON.parse(await readFile(join(root, file), "utf8")).packages
}

async function copyVendorFiles() {
  const inputs = await inputsOf(["tools/vendor.mjs", "host/doc-lib/MANIFEST.json", "package-lock.json"])
  if (existsSync(join(root, "host/vendor")) && (await isUnchanged("vendor", inputs))) return
  if ((await run(process.execPath, ["tools/vendor.mjs"])) !== 0) giveUp("The files of other projects are incomplete.")
  await rememberInputs("vendor", inputs)
}

// Each of these installs without asking; the first one that is there is used.
const installers = [
  ["apt-get", [["update"], ["install", "-y", "chromium"]]],
  ["dnf", [["install", "-y", "chromium"]]],
  ["pacman", [["-Sy", "--noconfirm", "chromium"]]],
]

async function findOrInstallBrowser() {
  const { findBrowsers } = await import("../dist/host/findBrowsers.js")
  const findBrowser = () => findBrowsers(process.env.PMR_BROWSER, process.platform, process.env)[0]
  const found = findBrowser()
  if (found) return found
  const [program, steps] = installers.find(([name]) => isOnPath(name)) ?? [null, []]
  const rights = process.getuid?.() === 0 ? [] : ["sudo", "-n"]
  if (program && (rights.length === 0 || isOnPath("sudo"))) {
    console.log("Installing Chromium, in which Pelmora draws its window…")
    for (const step of steps) await run(...withRights(rights, program, step))
  }
  return findBrowser() ?? giveUp("Please install Chromium, Chrome or Edge, or name its program in PMR_BROWSER.")
}

function withRights(rights, program, args) {
  const [first, ...rest] = [...rights, program, ...args]
  return [first, rest, { DEBIAN_FRONTEND: "noninteractive" }]
}

function isOnPath(program) {
  return (process.env.PATH ?? "").split(delimiter).some((folder) => existsSync(join(folder, program)))
}

/** Runs a program in the project's folder and answers its exit code. */
export function run(program, args, env = {}) {
  return new Promise((resolve) => {
    const isWindowsScript = process.platform === "win32" && program === "npm"
    const child = spawn(program, args, {
      cwd: root,
      stdio: "inherit",
      env: { ...process.env, ...env },
      shell: isWindowsScript,
    })
    child.once("error", () => resolve(127))
    child.once("exit", (code) => resolve(code ?? 1))
  })
}
