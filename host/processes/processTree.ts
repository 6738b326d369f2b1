import { once } from "node:events"
import { readdir, readFile } from "node:fs/promises"
import { text } from "node:stream/consumers"
import { setTimeout as wait } from "node:timers/promises"
import { endAfterHost } from "./endAfterHost.ts"
import { type Program, type ProgramOptions, startProgram } from "./startProgram.ts"
import { winShellArgs } from "./winShellArgs.ts"

const isWindows = process.platform === "win32"
const GRACE_MS = 2000
const SAVE_MS = 15_000
const CHECK_MS = 5000

/** Programs that were started and may still run, or have left programs behind. */
const running = new Set<number>()
/** Those of them that have ended, and whose programs may outlive the application. */
const left = new Set<number>()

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
  nameLeftovers()
  child.once("exit", () => forgetWhenGone(pid))
  return child
}

/** Ends the program and all that it has started as Ctrl+C does, and after a moment in the usual way what is left. */
export async function interruptProcessTree(pid: number): Promise<void> {
  if (isWindows) return endProcessTree(pid)
  const family = [pid, ...(await descendantsOf(pid))]
  // Shells only wait for others, and what they have started with "&" ignores Ctrl+C.
  const saving = await without(/^Name:.*sh$|^SigIgn:.*[2367abef]$/m, "status", family)
  // Each is asked once: many programs take a second signal for impatience, and no longer save.
  send(-pid, "SIGINT")
  // Whoever leads a group of its own, such as `timeout`, hands it on there.
  for (const member of family) if (member !== pid && isThere(-member)) send(member, "SIGINT")
  await haveEnded(saving, SAVE_MS)
  await haveEnded(family, GRACE_MS)
  await endFamily(pid, family, GRACE_MS)
}

/** Asks the program and all that it has started to end, and ends after a moment what is still there. */
export async function endProcessTree(pid: number, graceMs = GRACE_MS): Promise<void> {
  if (isWindows) {
    const options = { stdio: "ignore", windowsHide: true } as const
    await once(await startProgram("taskkill", ["/pid", String(pid), "/t", "/f"], options), "exit")
    return
  }
  await endFamily(pid, [pid, ...(await descendantsOf(pid))], graceMs)
}

async function endFamily(pid: number, family: readonly number[], graceMs: number): Promise<void> {
  signalAll(family, "SIGTERM")
  await haveEnded(family, graceMs)
  // Those that were asked to end may have started others meanwhile.
  signalAll(new Set([...family, ...(await descendantsOf(pid))]), "SIGKILL")
  forget(pid)
}

async function haveEnded(family: readonly number[], limitMs: number): Promise<void> {
  for (const end = Date.now() + limitMs; Date.now() < end && family.some(isAlive); ) await wait(50)
}

/**
 * What this program has left behind when it ended gets no more than a hangup at quit, as when a terminal closes: what was
 * started with `nohup` goes on.
 */
export function hangUpAtQuit(pid: number): void {
  if (isWindows || !running.has(pid)) return
  left.add(pid)
  nameLeftovers()
}

export const endAllProcesses = (): Promise<void> => endLeftovers(leftovers())

/** A negative number, as `kill` takes it for a group, is that of a program whose leftovers get a hangup. */
const leftovers = (): readonly number[] => [...running].map((pid) => (left.has(pid) ? -pid : pid))

const nameLeftovers = (): void => endAfterHost(leftovers())

export async function endLeftovers(numbers: readonly number[]): Promise<void> {
  const groups = numbers.filter((number) => number < 0)
  const programs = numbers.filter((number) => number > 0)
  await Promise.all([groups.length > 0 && hangUp(groups), ...programs.map((pid) => endProcessTree(pid, 500))])
}

/** Node.js no longer ignores a hangup as `nohup` has told it. So what counts is the mark that our `nohup/nohup` sets. */
async function hangUp(groups: readonly number[]): Promise<void> {
  const members = (await processTable()).flatMap(([pid, , group]) => (groups.includes(-group) ? [pid] : []))
  for (const pid of await without(/PELMORA_NOHUP=/, "environ", members)) send(pid, "SIGHUP")
}

/** A program may leave others behind in its group, such as a server that was started with "&". */
function forgetWhenGone(pid: number): void {
  if (!isWindows && isAlive(pid)) setTimeout(() => forgetWhenGone(pid), CHECK_MS).unref()
  else forget(pid)
}

function forget(pid: number): void {
  left.delete(pid)
  if (running.delete(pid)) nameLeftovers()
}

function signalAll(pids: Iterable<number>, signal: NodeJS.Signals): void {
  for (const pid of pids) {
    // Its whole group where it leads one, which also reaches children whose parent has ended.
    for (const target of [-pid, pid]) send(target, signal)
  }
}

function send(target: number, signal: NodeJS.Signals): void {
  try {
    process.kill(target, signal)
  } catch {
    // It has ended, or leads no group.
  }
}

/** Whether the program runs, or any other of the group that it leads. */
const isAlive = (pid: number): boolean => isThere(-pid) || isThere(pid)

/** A negative number is that of a group. */
function isThere(target: number): boolean {
  try {
    return process.kill(target, 0)
  } catch {
    return false
  }
}

/** The programs of which Linux does not say this in that file; elsewhere all. */
async function without(pattern: RegExp, file: "environ" | "status", pids: readonly number[]): Promise<number[]> {
  const texts = await Promise.all(pids.map((pid) => readFile(`/proc/${pid}/${file}`, "latin1").catch(() => "")))
  return pids.filter((_pid, index) => !pattern.test(texts[index]!))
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

/** Every process of the computer with its parent and its group. */
async function processTable(): Promise<readonly (readonly [pid: number, parent: number, group: number])[]> {
  if (process.platform !== "linux") {
    const ps = await startProgram("ps", ["-A", "-o", "pid=,ppid=,pgid="], { stdio: ["ignore", "pipe", "ignore"] })
    const table = await text(ps.stdout!)
    return table.split("\n").map((row) => {
      const [pid, parent, group] = row.trim().split(/\s+/).map(Number)
      return [pid ?? 0, parent ?? 0, group ?? 0]
    })
  }
  const pids = (await readdir("/proc")).filter((name) => /^\d+$/.test(name))
  return Promise.all(
    pids.map(async (pid) => {
      // "12 (a name) S 7 …": the name may hold anything, also brackets.
      const stat = await readFile(`/proc/${pid}/stat`, "latin1").catch(() => "")
      const [, parent, group] = stat.slice(stat.lastIndexOf(")") + 2).split(" ")
      return [Number(pid), Number(parent), Number(group)] as const
    }),
  )
}
