import { delimiter } from "node:path"
import type { Host } from "../../host.ts"
import { augmentedEnv } from "../../processes/engineEnvironment.ts"
import { endProcessTree, startProcess } from "../../processes/processTree.ts"
import { resolveShell } from "../../terminals/userShell.ts"
import { ansiStripper } from "../stripAnsi.ts"

export interface SetupCommand {
  /** For the user's shell. */
  readonly command: string
  /** The tool that it sets up. */
  readonly tool: string
  /** Ends the command and everything that it has started. */
  readonly signal: AbortSignal
  /** Gets plain text. */
  onOutput(text: string): void
}

/** Runs a command without a window, and answers whether it ended well. That says nothing of whether the tool works. */
export async function runHidden(host: Host, { signal, onOutput, ...given }: SetupCommand): Promise<boolean> {
  const { program, args, cwd, env } = await shellFor(host, given)
  if (signal.aborted) return false
  const child = await startProcess(program, args, { cwd, env, stdio: ["pipe", "pipe", "pipe"] }).catch(() => null)
  if (!child) return false
  child.stdin?.on("error", () => {}) // It may end before it is spoken to.
  child.stdin?.end()
  for (const stream of [child.stdout, child.stderr]) {
    const strip = ansiStripper()
    stream?.setEncoding("utf8").on("data", (text: string) => onOutput(strip(text)))
  }
  const end = () => void endProcessTree(child.pid)
  if (signal.aborted) end()
  signal.addEventListener("abort", end)
  const ok = await new Promise<boolean>((resolve) => {
    signal.addEventListener("abort", () => resolve(false))
    child.once("exit", (code) => resolve(code === 0))
  })
  signal.removeEventListener("abort", end)
  return ok
}

export interface Conversation {
  write(text: string): void
  readonly ended: Promise<void>
}

/** Starts a command that talks to its user, in a terminal that nobody sees where there is one. */
export async function startHidden(host: Host, { signal, onOutput, ...given }: SetupCommand): Promise<Conversation> {
  const { program, args, cwd, env } = await shellFor(host, given)
  signal.throwIfAborted()
  const strip = ansiStripper()
  const take = (text: string) => onOutput(strip(text))
  const { pty } = host.shell
  if (pty) {
    const terminal = pty.start(program, args, { name: "xterm-256color", cols: 120, rows: 30, cwd, env })
    terminal.onData(take)
    signal.addEventListener("abort", () => terminal.kill())
    return { write: terminal.write, ended: new Promise((resolve) => terminal.onExit(() => resolve())) }
  }
  const child = await startProcess(program, args, { cwd, env, stdio: ["pipe", "pipe", "pipe"] })
  child.stdin?.on("error", () => {})
  for (const stream of [child.stdout, child.stderr]) stream?.setEncoding("utf8").on("data", take)
  const end = () => void endProcessTree(child.pid)
  if (signal.aborted) end()
  signal.addEventListener("abort", end)
  const ended = new Promise<void>((resolve) => child.once("exit", () => resolve()))
  // What a terminal would make of the Enter key.
  return { write: (text) => void child.stdin?.write(text.replaceAll("\r", "\n")), ended }
}

async function shellFor(host: Host, { command, tool }: Pick<SetupCommand, "command" | "tool">) {
  const { platform } = host.shell.life
  const [shell, env] = await Promise.all([resolveShell(process.env, platform), augmentedEnv(host, tool)])
  const args =
    platform === "win32"
      ? [...shell.args, "-Command", command]
      : // The user's profile may set the search path anew.
        ["-lc", `export PATH=${quoted(env.PATH ?? "", platform)}${delimiter}"$PATH"; ${command}`]
  return { program: shell.program, args, cwd: host.shell.paths.home(), env: env as Record<string, string> }
}

/** One word for the shell of that platform, whatever is in it. */
export const quoted = (text: string, platform: string): string =>
  `'${text.replaceAll("'", platform === "win32" ? "''" : "'\\''")}'`
