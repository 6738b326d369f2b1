// What every command does first: whatever a fresh clone, or the last change, lacks. Says each step that takes time.
import { existsSync } from "node:fs"
import { readFile } from "node:fs/promises"
import { dirname, join } from "node:path"
import { inputsOf, isUnchanged, rememberInputs } from "./inputs.mjs"
import { root } from "./root.mjs"
import { run } from "./run.mjs"
import { installBrowser, installCompiler } from "./systemPackages.mjs"

/** Answers the browser to use. Ends the command with one sentence when something cannot be had from here. */
export async function setUp() {
  requireNode()
  await installPackages()
  await prepareDatabase()
  await copyVendorFiles()
  await build()
  return { browser: await findOrInstallBrowser() }
}

function giveUp(sentence) {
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
  // The one package with a step of its own is prepared below.
  if ((await run(["npm", "ci", "--ignore-scripts"])) !== 0) giveUp("The packages could not be installed; see above.")
}

async function lockedPackages(file) {
  return JSON.parse(await readFile(join(root, file), "utf8")).packages
}

/**
 * The database library comes ready-made where its makers can be reached, and is compiled everywhere else. It fits one
 * version of Node.js, so it is tried again after an update.
 */
async function prepareDatabase() {
  const file = "node_modules/better-sqlite3/build/Release/better_sqlite3.node"
  const state = async () => `${process.version} ${await inputsOf([file]).catch(() => "missing")}`
  if (await isUnchanged("database", await state())) return
  const trial = [process.execPath, "-e", "new (require('better-sqlite3'))(':memory:')"]
  if ((await run(trial, { show: "never" })) !== 0) await buildDatabase()
  await rememberInputs("database", await state())
}

async function buildDatabase() {
  console.log("Preparing the database library, which may take two minutes…")
  const prefix = dirname(dirname(process.execPath))
  const env = existsSync(join(prefix, "include/node/node.h")) ? { npm_config_nodedir: prefix } : {}
  const prepare = (show) => run(["npm", "rebuild", "better-sqlite3"], { env, show })
  if ((await prepare("never")) === 0) return
  await installCompiler()
  if ((await prepare("failure")) !== 0)
    giveUp("The database library needs Python, make and a C++ compiler. Please install them.")
}

async function copyVendorFiles() {
  const inputs = await inputsOf(["tools/vendor.mjs", "host/doc-lib/MANIFEST.json", "package-lock.json"])
  if (existsSync(join(root, "host/vendor")) && (await isUnchanged("vendor", inputs))) return
  if ((await run([process.execPath, "tools/vendor.mjs"])) !== 0) giveUp("The files of other projects are incomplete.")
  await rememberInputs("vendor", inputs)
}

async function build() {
  const { buildAll } = await import("./build.mjs")
  const built = await buildAll().catch((error) => giveUp(error.message))
  if (built.length > 0) console.log(`Built ${built.join(", ")}.`)
}

async function findOrInstallBrowser() {
  const { findBrowsers } = await import("../dist/host/findBrowsers.js")
  const named = process.env.PMR_BROWSER
  if (named && /[\\/]/.test(named) && !existsSync(named)) giveUp(`PMR_BROWSER names ${named}, which does not exist.`)
  const find = () => findBrowsers(process.env.PMR_BROWSER, process.platform, process.env)[0]
  if (!find()) await installBrowser()
  return find() ?? giveUp("Please install Chromium, Chrome or Edge, or name its program in PMR_BROWSER.")
}
