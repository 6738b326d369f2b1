import { existsSync, lstatSync, readlinkSync } from "node:fs"
import { open, writeFile } from "node:fs/promises"
import net from "node:net"
import { join } from "node:path"
import { asText, listOf, parseJson } from "../../../common/json.ts"
import { startProcess } from "../../processes/processTree.ts"
import { runProgram } from "../../processes/runProgram.ts"
import type { Program } from "../../processes/startProgram.ts"
import { startProxy } from "../../shell/browser/proxy.ts"
import { HELPER_FOLDER, helperArgs, PYTHON } from "../screen/helperProgram.ts"

const BWRAP = "/usr/bin/bwrap"
const CHECK_LIMIT_MS = 20_000
const USER_ID = "1000"
/** In each of its places. It is the user's memory, of which a machine could otherwise take half for each. */
const MAX_WRITTEN_BYTES = String(2 ** 29)
/** The programs of a machine, by their Debian packages. */
const PROGRAMS = {
  bubblewrap: BWRAP,
  dbus: "/usr/bin/dbus-daemon",
  openbox: "/usr/bin/openbox",
  python3: PYTHON,
  xvfb: "/usr/bin/Xvfb",
  "at-spi2-core": "/usr/share/dbus-1/services/org.a11y.Bus.service",
}

export interface SandboxCheck {
  /** Why this computer can have no machine, whatever is installed. */
  readonly obstacle?: string
  /** Debian packages. */
  readonly missing: readonly string[]
}

export async function checkSandbox(): Promise<SandboxCheck> {
  if (process.platform !== "linux") return { obstacle: "Machines run on Linux only.", missing: [] }
  const missing = Object.entries(PROGRAMS).flatMap(([name, file]) => (existsSync(file) ? [] : [name]))
  if (missing.includes("python3")) return { missing }
  const options = { timeoutMs: CHECK_LIMIT_MS }
  const [modules, confined] = await Promise.all([
    runProgram(PYTHON, helperArgs("check"), options),
    missing.includes("bubblewrap") ? null : runProgram(BWRAP, [...confinement(), "/usr/bin/true"], options),
  ])
  // A desktop without the confinement would have all the user's rights.
  if (confined && confined.code !== 0) return { obstacle: "This computer does not allow sandboxes.", missing }
  return { missing: [...missing, ...listOf(parseJson(modules.output)).map(asText)] }
}

/**
 * The installed programs and nothing else: no home, no other process, and a network of its own, since the user's would
 * lead to their screen through the X server's abstract socket. All that it writes stays in memory.
 */
function confinement(): readonly string[] {
  const system = [
    "/usr",
    "/bin",
    "/sbin",
    "/lib",
    "/lib32",
    "/lib64",
    "/etc",
    "/opt",
    "/var/cache/fontconfig",
    "/var/lib/dbus",
  ]
  const shared = (path: string) =>
    lstatSync(path).isSymbolicLink() ? ["--symlink", readlinkSync(path), path] : ["--ro-bind", path, path]
  return [
    ...["--unshare-all", "--unshare-user", "--uid", USER_ID, "--gid", USER_ID, "--hostname", "machine"],
    ...["--die-with-parent", "--new-session", "--cap-drop", "ALL"],
    ...system.filter((path) => existsSync(path)).flatMap(shared),
    ...["--proc", "/proc", "--dev", "/dev"],
    ...["/dev/shm", "/tmp", "/home/agent"].flatMap((place) => ["--size", MAX_WRITTEN_BYTES, "--tmpfs", place]),
    ...["--size", MAX_WRITTEN_BYTES, "--perms", "0700", "--tmpfs", "/run/user", "--chdir", "/home/agent"],
  ]
}

const ENVIRONMENT = {
  HOME: "/home/agent",
  LANG: "C.UTF-8",
  PATH: "/usr/local/bin:/usr/bin:/bin",
  USER: "agent",
  XDG_RUNTIME_DIR: "/run/user",
}

/** Starts the helper in a sandbox, which ends with it. `folder` is what `furnish` was given. */
export function startSandbox(folder: string): Promise<Program> {
  const own = [
    ...["--ro-bind", folder, "/run/machine", "--ro-bind", join(folder, "passwd"), "/etc/passwd"],
    ...["--ro-bind", HELPER_FOLDER, "/run/helper"],
  ]
  // Its first process can be read from inside, environment included.
  return startProcess(BWRAP, [...confinement(), ...own, PYTHON, ...helperArgs("machine", "/run/helper")], {
    env: ENVIRONMENT,
  })
}

/** Lays into a machine's folder its account and its way to the network. Answers how to close it. */
export async function furnish(folder: string, mayReach: (url: string) => boolean): Promise<() => void> {
  await writeFile(join(folder, "passwd"), `agent:x:${USER_ID}:${USER_ID}::/home/agent:/bin/sh\n`)
  // The path of a socket may have 107 bytes, which the user-data folder can pass.
  const place = await open(folder, "r")
  const proxy = await startProxy(mayReach, { explains: true })
  const server = net.createServer({ allowHalfOpen: true }, (inside) => {
    const outside = net.connect({ host: "127.0.0.1", port: proxy.port, allowHalfOpen: true })
    inside.on("error", () => outside.destroy()).pipe(outside)
    outside.on("error", () => inside.destroy()).pipe(inside)
  })
  const close = () => {
    server.close()
    proxy.close()
    void place.close()
  }
  await new Promise<void>((resolve, reject) => {
    server.once("error", reject).listen(`/proc/self/fd/${place.fd}/proxy`, resolve).unref()
  }).catch((error) => {
    close()
    throw error
  })
  return close
}
