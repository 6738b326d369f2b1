import { once } from "node:events"
import { readdir, readFile } from "node:fs/promises"
import { text } from "node:stream/consumers"
import { setTimeout as wait } from "node:timers/promises"
import { endAfterHost } from "./endAfterHost.ts"
import { type Program, type ProgramOptions, startProgram } from "./startProgram.ts"
import { winShellArgs } from "./winShellArgs.ts"

const isWindows = process.platform === "win32"
const GRACE_MS = 2000
const CHECK_MS = 5000

/** Programs that were started and may still run, or have left programs behind. */
const running = new Set<number>()

/**
 * Starts a program that ends with everything it starts: by `endProcessTree`, or at the latest by `endAllProcesses` when
 * the application quits, and even when it is killed. It gets no console window.
 */
export async function startProcess(
  program: string,
  args: readonly string[],
  options: ProgramOptions = {},
): Promise<Program> {
  const isLauncher = isWindows && /\.(cmd|bat)$/i.test(program)
  const child = await (isLauncher
    ? startProgram("cmd.exe", winShellArgs(program, args), {
        ...options,
        windowsHide: true,
        windowsVerbatimArguments: true,
      })
    : startProgram(program, args, { ...options, windowsHide: true, detached: !isWindows }))
  const { pid } = child
  running.add(pid)
  endAfterHost(running)
  child.once("exit", () => forgetWhenGone(pid))
  return child
}

/** Asks the program and all that it has started to end, and ends after a moment what is still there. */
export async function endProcessTree(pid: number, graceMs = GRACE_MS): Promise<void> {
  if (isWindows) {
    const options = { stdio: "ignore", windowsHide: true } as const
    await once(await startProgram("taskkill", ["/pid", String(pid), "/t", "/f"], options), "exit")
    return
  }
  const family = [pid, ...(await descendantsOf(pid))]
  signalAll(family, "SIGTERM")
  for (const end = Date.now() + graceMs; Date.now() < end && family.some(isAlive); ) await wait(50)
  // Those that were asked to end may have started others meanwhile.
  signalAll(new Set([...family, ...(await descendantsOf(pid))]), "SIGKILL")
  forget(pid)
}

export async function endAllProcesses(): Promise<void> {
  await Promise.all([...running].map((pid) => endProcessTree(pid, 500)))
}

/** A program may leave others behind in its group, such as a server that was started with "&". */
function forgetWhenGone(pid: number): void {
  if (!isWindows && isAlive(pid)) setTimeout(() => forgetWhenGone(pid), CHECK_MS).unref()
  else forget(pid)
}

function forget(pid: number): void {
  if (running.delete(pid)) endAfterHost(running)
}

function signalAll(pids: Iterable<number>, signal: NodeJS.Signals): void {
  for (const pid of pids) {
    // Its whole group where it leads one, which also reaches children whose parent has ended.
    for (const target of [-pid, pid]) {
      try {
        process.kill(target, signal)
      } catch {
        // It has ended, or leads no group.
      }
    }
  }
}

/** Whether the program runs, or any other of the group that it leads. */
function isAlive(pid: number): boolean {
  return [-pid, pid].some((target) => {
    try {
      return process.kill(target, 0)
    } catch {
      return false
    }
  })
}

/** Programs such as `timeout` give what they start a group of its own, so the group alone does not reach all. */
async function descendantsOf(pid: number): Promise<number[]> {
  const children = new Map<number, number[]>()
  for (const [child, parent] of await processTable()) children.set(parent, [...(children.get(parent) ?? []), child])
  const found: number[] = []
  for (const next = [pid]; next.length > 0; ) {
    const below = children.get(next.pop()!) ?? []
    found.push(...below)
    next.push(...below)
  }
  return found
}

/** Every process of the computer with its parent. */
async function processTable(): Promise<readonly (readonly [pid: number, parent: number])[]> {
  if (process.platform !== "linux") {
    const ps = await startProgram("ps", ["-A", "-o", "pid=,ppid="], { stdio: ["ignore", "pipe", "ignore"] })
    const table = await text(ps.stdout!)
    return table.split("\n").map((row) => {
      const [pid, parent] = row.trim().split(/\s+/).map(Number)
      return [pid ?? 0, parent ?? 0]
    })
  }
  const pids = (await readdir("/proc")).filter((name) => /^\d+$/.test(name))
  return Promise.all(
    pids.map(async (pid) => {
      // "12 (a name) S 7 …": the name may hold anything, also brackets.
      const stat = await readFile(`/proc/${pid}/stat`, "latin1").catch(() => "")
      return [Number(pid), Number(stat.slice(stat.lastIndexOf(")") + 2).split(" ")[1])] as const
    }),
  )
}
