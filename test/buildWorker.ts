import { mkdtempSync, rmSync } from "node:fs"
import { tmpdir } from "node:os"
import { basename, join } from "node:path"
import { fileURLToPath, pathToFileURL } from "node:url"
import { build } from "vite"

/** Builds one worker as the application's build does, for tests that need a real thread. `using` removes it. */
export async function buildWorker(source: string): Promise<Disposable & { readonly file: URL }> {
  const root = fileURLToPath(new URL("..", import.meta.url))
  // Below the project, so that the worker finds the installed packages.
  const outDir = mkdtempSync(join(root, "node_modules", ".worker-"))
  await build({
    configFile: false,
    logLevel: "warn",
    root: tmpdir(),
    build: {
      ssr: true,
      target: "node20",
      minify: false,
      outDir,
      emptyOutDir: false,
      rolldownOptions: { input: join(root, source), output: { entryFileNames: "[name].js" } },
    },
  })
  return {
    file: pathToFileURL(join(outDir, `${basename(source, ".ts")}.js`)),
    [Symbol.dispose]: () => rmSync(outDir, { recursive: true, force: true }),
  }
}
