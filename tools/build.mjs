// Builds the programs into dist/, each only when its sources have changed. `node tools/build.mjs` builds all of them.
import { cp, mkdir, readdir, readFile, rename, rm, writeFile } from "node:fs/promises"
import { builtinModules } from "node:module"
import { basename, join, relative } from "node:path"
import { pathToFileURL } from "node:url"
import { inputsOf, isUnchanged, rememberedInputs, rememberInputs } from "./inputs.mjs"
import { root } from "./root.mjs"
import { scriptText } from "./scriptText.mjs"

// One line a program that runs on Node: the file it starts from, or a worker's.
const hostPrograms = [
  "host/desktop/record/filesWorker.ts",
  "host/library/documentWorker.ts",
  "host/library/video/renderVideo.ts",
  "host/memory/vaultWorker.ts",
  "host/office/officeWorker.ts",
  "host/pdf/pdfWorker.ts",
  "host/processes/endLeftovers.ts",
  "host/run.ts",
  "host/shell/browser/findBrowsers.ts",
  "host/start.ts",
  "host/tools/search/searchWorker.ts",
  "host/tools/textWorker.ts",
]
const serverPrograms = ["server/main.ts"]
const testPrograms = ["test/app.ts", "test/display.ts", "bench/bench.ts"]

// Files and folders that the host finds beside its program.
const shippedFiles = [
  "host/desktop/helper",
  "host/desktop/record/uia-probe.ps1",
  "host/doc-lib",
  "host/processes/nohup",
  "host/vendor",
  "host/video-toolchain",
]

const everywhere = ["common", "package-lock.json", "tools/build.mjs", "tools/scriptText.mjs"]

const targets = [
  { name: "ui", inputs: ["ui", "host/react-runtime", ...everywhere], build: buildPage },
  { name: "host", inputs: ["host", "qbf-capabilities", ...everywhere], build: buildHost },
  { name: "server", inputs: ["server", ...everywhere], build: (folder) => buildForNode(serverPrograms, folder) },
  {
    name: "test",
    inputs: ["test", "bench", "host", "server", ...everywhere],
    build: (folder) => buildForNode(testPrograms, folder),
  },
]

/** Answers the names of the programs that were built. Fails with the first error, when all others are done. */
export async function buildAll() {
  const { NODE_ENV } = process.env
  const results = await Promise.allSettled(targets.map(buildTarget))
  // The builder sets it for itself, and everything that is started from here would inherit it.
  if (NODE_ENV === undefined) delete process.env.NODE_ENV
  const failure = results.find((result) => result.status === "rejected")
  if (failure) throw failure.reason
  return results.flatMap((result) => result.value)
}

async function buildTarget(target) {
  const inputs = await inputsOf(target.inputs)
  if (await isUnchanged(target.name, inputs)) return []
  const folder = join(root, "dist", `.${target.name}-${process.pid}`)
  try {
    await target.build(folder)
    await publish(folder, target.name)
  } finally {
    await rm(folder, { recursive: true, force: true })
  }
  await rememberInputs(target.name, inputs)
  return [target.name]
}

/** Loaded only when there is something to build. */
const build = async (config) => (await import("vite")).build({ logLevel: "error", root, ...config })

async function buildPage(outDir) {
  await build({
    root: join(root, "ui"),
    configFile: join(root, "ui/vite.config.ts"),
    build: { outDir, emptyOutDir: true, chunkSizeWarningLimit: 1_000 },
  })
  // For a page that runs without the host.
  await buildReactRuntime(outDir)
}

async function buildHost(folder) {
  await buildForNode(hostPrograms, folder)
  // The shell puts it into pages. It is no module, because it must run before everything else.
  await buildPageScript("host/shell/page/pageScript.ts", folder)
  await buildReactRuntime(folder)
  await buildToolServer(join(folder, "mcp"))
  for (const shipped of shippedFiles) {
    await cp(join(root, shipped), join(folder, relative("host", shipped)), { recursive: true })
  }
}

function buildForNode(programs, outDir) {
  const input = Object.fromEntries(programs.map((file) => [basename(file, ".ts"), join(root, file)]))
  return build({
    configFile: false,
    plugins: [scriptText()],
    build: {
      ssr: true,
      target: "node20",
      minify: false, // class names are read at run time
      outDir,
      // Everything lies in one folder, so that shipped files are found from every piece of the program.
      rolldownOptions: { input, output: { entryFileNames: "[name].js", chunkFileNames: "[name]-[hash].js" } },
    },
  })
}

/** Command-line agents start it from their own folders, so it is one file that needs nothing beside it. */
async function buildToolServer(outDir) {
  await build({
    configFile: false,
    build: {
      ssr: true,
      target: "node20",
      minify: false,
      outDir,
      rolldownOptions: {
        input: join(root, "host/mcp/server.ts"),
        output: { entryFileNames: "pmr-mcp-server.mjs", codeSplitting: false },
      },
    },
    ssr: { noExternal: true },
  })
  await cp(join(root, "host/mcp/skills"), join(outDir, "skills"), { recursive: true })
}

/** The page in which components run that a model wrote, with the libraries that they may import. */
async function buildReactRuntime(outDir) {
  const folder = join(outDir, "react-runtime")
  await cp(join(root, "host/react-runtime"), folder, { recursive: true, filter: (file) => !file.endsWith(".ts") })
  await buildPageScript("host/react-runtime/runtime.ts", folder)
  await writeFile(join(folder, "frame.html"), browserTwin(await readFile(join(folder, "index.html"), "utf8")))
}

/** The same page where there is no host: it comes from the application's own origin, and gets its component as a message. */
const browserTwin = (shell) =>
  shell
    .replaceAll("pmr-doc://react-runtime/", "./")
    .replaceAll("pmr-doc:", "'self'")
    .replace("base-uri 'none'", "$&; frame-ancestors 'self'")
    .replace(/ *<!--PMR_PAYLOAD-->\r?\n/, "")

function buildPageScript(file, outDir) {
  return build({
    configFile: false,
    build: {
      target: "chrome120",
      outDir,
      emptyOutDir: false,
      copyPublicDir: false,
      rolldownOptions: {
        input: join(root, file),
        external: builtinModules,
        output: { format: "iife", entryFileNames: "[name].js" },
      },
    },
  })
}

const REPLACED_FOR_MS = 24 * 60 * 60_000

/**
 * Moves each new file into its place at once. Pieces of the build before stay for a day, because tests that are running
 * may still ask for them. An open window has links of its own to what it runs on.
 */
async function publish(from, name) {
  const to = join(root, "dist", name)
  const fresh = new Set()
  for (const entry of await readdir(from, { recursive: true, withFileTypes: true })) {
    if (!entry.isFile()) continue
    const file = relative(from, join(entry.parentPath, entry.name))
    fresh.add(file)
    await mkdir(join(to, file, ".."), { recursive: true })
    await rename(join(from, file), join(to, file))
  }
  const replacedBefore = JSON.parse((await rememberedInputs(`${name}-replaced`)) || "{}")
  const replaced = {}
  for (const entry of await readdir(to, { recursive: true, withFileTypes: true })) {
    const path = join(entry.parentPath, entry.name)
    const file = relative(to, path)
    if (!entry.isFile() || fresh.has(file)) continue
    const since = replacedBefore[file] ?? Date.now()
    if (Date.now() - since > REPLACED_FOR_MS) await rm(path, { force: true })
    else replaced[file] = since
  }
  await rememberInputs(`${name}-replaced`, JSON.stringify(replaced))
}

if (import.meta.url === pathToFileURL(process.argv[1] ?? "").href) {
  const built = await buildAll().catch((error) => {
    console.error(error.message)
    process.exit(1)
  })
  console.log(built.length > 0 ? `Built ${built.join(", ")}.` : "Everything is built.")
}
