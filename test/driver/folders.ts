import { existsSync, mkdirSync, mkdtempSync, writeFileSync } from "node:fs"
import { tmpdir } from "node:os"
import { dirname, join } from "node:path"

/** The project's folder, from the sources and from the build alike. */
export const root = findRoot(import.meta.dirname)

function findRoot(folder: string): string {
  return existsSync(join(folder, "package.json")) ? folder : findRoot(dirname(folder))
}

/** Everything that one run of the application may write to, in one temporary folder. */
export interface RunFolders {
  readonly all: string
  readonly home: string
  readonly userData: string
  /** Holds the files of the test, for a chat to work in. */
  readonly work: string
}

export function makeFolders(files: Readonly<Record<string, string>>): RunFolders {
  const all = mkdtempSync(join(tmpdir(), "pelmora-run-"))
  const home = join(all, "home")
  const work = join(home, "work")
  mkdirSync(work, { recursive: true })
  for (const [name, content] of Object.entries(files)) {
    mkdirSync(dirname(join(work, name)), { recursive: true })
    writeFileSync(join(work, name), content)
  }
  return { all, home, work, userData: join(all, "config", "Pelmora React Harness") }
}

export function runEnvironment({ all, home }: RunFolders): NodeJS.ProcessEnv {
  const { PMR_API_BASE: _, PMR_MODEL_BASE: _base, PMR_MODEL_KEY: _key, PMR_SENTRY_DSN: _dsn, ...env } = process.env
  return {
    ...env,
    // A run reaches no other computer, and Node.js would read all these certificates before its first line.
    NODE_EXTRA_CA_CERTS: undefined,
    // The desktop of whoever runs the tests is out of its reach.
    DISPLAY: undefined,
    WAYLAND_DISPLAY: undefined,
    HOME: home,
    XDG_CONFIG_HOME: join(all, "config"),
    XDG_DATA_HOME: join(all, "share"),
    XDG_CACHE_HOME: join(all, "cache"),
    LANG: "en_US.UTF-8",
    // As `npm start` sets it.
    UV_THREADPOOL_SIZE: "32",
  }
}
