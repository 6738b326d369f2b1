// Starts the application without a display, runs a script's steps in it and says where the pictures are:
//   node tools/look.mjs steps.mjs        steps.mjs: export default async (app, picture) => { await picture("start") }
// `app` is what test/app.ts describes. Options for the start may be exported as `options`.
import { mkdtemp } from "node:fs/promises"
import { tmpdir } from "node:os"
import { join, resolve } from "node:path"
import { pathToFileURL } from "node:url"
import { buildAll } from "./build.mjs"

const stepsFile = process.argv[2]
const { default: steps, options } = stepsFile ? await import(pathToFileURL(resolve(stepsFile)).href) : {}
// A part that does not build at the moment leaves its last build.
await buildAll().catch((error) => console.error(`${error.message}\nGoing on with the build before.`))
const { startApp } = await import("../dist/test/app.js")

const folder = await mkdtemp(join(tmpdir(), "pelmora-pictures-"))
const app = await startApp(options)
const picture = async (name) => {
  await app.picture(join(folder, `${name}.png`))
  console.log(join(folder, `${name}.png`))
}
try {
  await (steps ?? defaultSteps)(app, picture)
  for (const error of await app.errors()) console.error(error)
} catch (error) {
  console.error(error.message)
  await picture("failed").catch(() => {})
  process.exitCode = 1
} finally {
  await app.close()
}

async function defaultSteps() {
  await picture("signed-out")
  await app.signUp()
  await picture("desktop")
  await app.resize(390, 844)
  await picture("phone")
}
