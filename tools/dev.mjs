// `npm run dev`: the page reloads on change, and the host starts again when its own files change.
import "./userEnvironment.cjs"
import { spawn } from "node:child_process"
import { once } from "node:events"
import { watch } from "node:fs"
import { join } from "node:path"
import { createServer } from "vite"
import { buildAll } from "./build.mjs"
import { root } from "./root.mjs"
import { setUp } from "./setup.mjs"

const SETTLE_MS = 200

const { browser } = await setUp()
const pages = await createServer({ root: join(root, "ui"), configFile: join(root, "ui/vite.config.ts") })
await pages.listen()

let application = start()
let timer
for (const folder of ["host", "common", "server"]) {
  watch(join(root, folder), { recursive: true }, (_, file) => {
    if (!file?.endsWith(".ts") || file.endsWith(".test.ts")) return
    clearTimeout(timer)
    timer = setTimeout(restart, SETTLE_MS)
  })
}

function start() {
  const child = spawn(process.execPath, [join(root, "dist/host/run.js"), ...process.argv.slice(2)], {
    stdio: "inherit",
    env: { UV_THREADPOOL_SIZE: "32", ...process.env, PMR_BROWSER: browser, PMR_DEV: "1" },
  })
  // Whoever closes the window is done; a restart has put another application in this one's place by then.
  child.once("exit", (code) => {
    if (child === application) process.exit(code ?? 1)
  })
  return child
}

async function restart() {
  const built = await buildAll().catch((error) => console.error(error.message))
  if (!built?.some((name) => name === "host" || name === "server")) return
  const old = application
  application = null
  old?.kill()
  if (old && old.exitCode === null) await once(old, "exit")
  application = start()
}
