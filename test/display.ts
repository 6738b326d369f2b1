// A real X display in memory, with a window manager and a session bus:
//   needs(context, DISPLAY_PACKAGES)
//   await using display = await startDisplay()
//   const app = await startApp(display.withWindow)      or `{ env: display.env }` to keep the page headless
import { type ChildProcess, execFile, spawn } from "node:child_process"
import { randomInt } from "node:crypto"
import { once } from "node:events"
import { existsSync, mkdtempSync } from "node:fs"
import { rm } from "node:fs/promises"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { setTimeout as wait } from "node:timers/promises"
import { promisify } from "node:util"

export const DISPLAY_PACKAGES = ["dbus", "openbox", "wmctrl", "xdotool", "xvfb"]

const PATIENCE_MS = 30_000

export async function startDisplay(size = "1280x800"): Promise<Display> {
  const display = new Display()
  try {
    await display.open(size)
  } catch (error) {
    await display.close()
    throw error
  }
  return display
}

export class Display {
  /** Its programs' home, which goes with it. */
  readonly folder = mkdtempSync(join(tmpdir(), "pelmora-display-"))
  /** What a program needs to find this display and its bus. */
  readonly env = {
    DISPLAY: `:${freeNumber()}`,
    DBUS_SESSION_BUS_ADDRESS: `unix:path=${this.folder}/bus`,
    XDG_RUNTIME_DIR: this.folder,
    XDG_SESSION_TYPE: "x11",
  }
  /** The options of `startApp` for a real window here. */
  readonly withWindow = { env: this.env, args: ["--pmr-harness-show"] }
  readonly #ownEnv = { ...this.env, PATH: process.env.PATH, HOME: this.folder, LANG: "C.UTF-8" }
  readonly #started: ChildProcess[] = []

  async open(size: string): Promise<void> {
    const screen = ["-screen", "0", `${size}x24`, "-nolisten", "tcp", "-noreset", "-displayfd", "1"]
    await firstWords(this.start("Xvfb", this.env.DISPLAY, ...screen))
    const address = `--address=${this.env.DBUS_SESSION_BUS_ADDRESS}`
    await firstWords(this.start("dbus-daemon", "--session", "--nofork", "--print-address", address))
    await firstWords(this.start("openbox", "--sm-disable", "--startup", "echo ready"))
  }

  /** A program that runs until it ends by itself or the display closes. */
  start(program: string, ...args: string[]): ChildProcess {
    const child = spawn(program, args, { env: this.#ownEnv, stdio: ["pipe", "pipe", "ignore"], detached: true })
    this.#started.push(child)
    return child
  }

  /** What a program prints: `run("xdotool", "key", "Escape")` is the user's hand. */
  async run(program: string, ...args: string[]): Promise<string> {
    const { stdout } = await promisify(execFile)(program, args, { env: this.#ownEnv, timeout: PATIENCE_MS })
    return stdout.trim()
  }

  /** Waits until a window with this text in its title is there, and answers its id. */
  async window(title: string): Promise<string> {
    for (const end = Date.now() + PATIENCE_MS; Date.now() < end; await wait(50)) {
      const lines = (await this.run("wmctrl", "-l").catch(() => "")).split("\n")
      const found = lines.find((line) => line.includes(title))
      if (found) return String(Number.parseInt(found, 16))
    }
    throw new Error(`No window "${title}" has come.`)
  }

  async close(): Promise<void> {
    for (const child of this.#started.splice(0).reverse()) {
      if (child.pid === undefined || child.exitCode !== null || child.signalCode !== null) continue
      // With whatever it has started, such as the services of the bus.
      process.kill(-child.pid)
      await once(child, "exit")
    }
    await rm(this.folder, { recursive: true, force: true, maxRetries: 10 })
  }

  [Symbol.asyncDispose](): Promise<void> {
    return this.close()
  }
}

/** The server's own search takes the number of a display in another network namespace for free. */
function freeNumber(): number {
  const number = randomInt(100, 50_000)
  return existsSync(`/tmp/.X11-unix/X${number}`) ? freeNumber() : number
}

function firstWords(child: ChildProcess): Promise<void> {
  return new Promise((resolve, reject) => {
    child.stdout?.once("data", () => resolve())
    child.once("error", reject)
    child.once("exit", () => reject(new Error(`${child.spawnfile} has ended before it was ready.`)))
  })
}
