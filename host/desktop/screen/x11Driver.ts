import { createInterface } from "node:readline"
import { type JsonRecord, parseJson, recordOf, textOf } from "../../../common/json.ts"
import type { Program } from "../../processes/startProgram.ts"
import { withTimeLimit } from "../../timeLimit.ts"
import type { ScreenDriver, ScreenEvent } from "./driver.ts"

/** Silence for so long means that the helper is stuck. */
const ANSWER_LIMIT_MS = 60_000
const LIMIT_PER_KEY_MS = 20
const END_LIMIT_MS = 2000

/** An X11 desktop through the program in helper/. It is started at the first use, and again when it has ended. */
export function createX11Driver(startHelper: () => Promise<Program>): ScreenDriver {
  const listeners = new Set<(event: ScreenEvent) => void>()
  let helper: Promise<Helper> | null = null

  function running(): Promise<Helper> {
    helper ??= start()
    return helper
  }

  async function start(): Promise<Helper> {
    try {
      return new Helper(await startHelper(), (event) => {
        if (event.event === "ended") helper = null
        for (const listener of [...listeners]) listener(event)
      })
    } catch (error) {
      helper = null
      throw error
    }
  }
  /** Null also when it could not start, which its first user is told. */
  const started = async () => (await helper?.catch(() => null)) ?? null

  // The helper is our own program, and answers what the interface says.
  const ask =
    <Answer>(name: keyof ScreenDriver) =>
    async (...args: readonly unknown[]) =>
      (await running()).ask(name, args, ANSWER_LIMIT_MS) as Promise<Answer>
  /** What only undoes something starts no helper. */
  const undo =
    (name: keyof ScreenDriver) =>
    async (...args: readonly unknown[]) =>
      void (await (await started())?.ask(name, args, ANSWER_LIMIT_MS))

  return {
    activate: ask("activate"),
    aimKeys: ask("aimKeys"),
    beginStart: ask("beginStart"),
    beside: ask("beside"),
    button: ask("button"),
    capture: ask("capture"),
    checkStart: ask("checkStart"),
    choose: ask("choose"),
    click: ask("click"),
    closeMenu: ask("closeMenu"),
    control: ask("control"),
    controls: ask("controls"),
    copy: ask("copy"),
    copyAll: ask("copyAll"),
    endStart: undo("endStart"),
    grab: ask("grab"),
    hidePill: undo("hidePill"),
    holdKeys: ask("holdKeys"),
    holdsFocus: ask("holdsFocus"),
    isInMenu: ask("isInMenu"),
    isPassedOver: ask("isPassedOver"),
    isTerminal: ask("isTerminal"),
    keepFocus: ask("keepFocus"),
    layout: ask("layout"),
    letKeysGo: undo("letKeysGo"),
    menus: ask("menus"),
    menusBeside: ask("menusBeside"),
    middle: ask("middle"),
    move: ask("move"),
    moveWindow: ask("moveWindow"),
    opener: ask("opener"),
    openInside: ask("openInside"),
    paste: ask("paste"),
    press: ask("press"),
    read: ask("read"),
    release: undo("release"),
    showPill: ask("showPill"),
    start: ask("start"),
    started: ask("started"),
    take: ask("take"),
    ungrab: undo("ungrab"),
    use: ask("use"),
    windowAt: ask("windowAt"),
    windows: ask("windows"),
    write: ask("write"),
    async type(hwnd, text) {
      await (await running()).ask("type", [hwnd, text], ANSWER_LIMIT_MS + text.length * LIMIT_PER_KEY_MS)
    },
    onEvent(listener) {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },
    stop: async () => (await started())?.end(),
  }
}

class Helper {
  readonly #child: Program
  readonly #waiting = new Map<unknown, (answer: JsonRecord) => void>()
  readonly #ended: Promise<void>
  #lastId = 0
  #lastComplaint = ""

  constructor(child: Program, tell: (event: ScreenEvent) => void) {
    this.#child = child
    child.stdin?.on("error", () => {}) // Its end is told below.
    createInterface({ input: child.stderr! }).on("line", (line) => {
      this.#lastComplaint = line.trim() || this.#lastComplaint
    })
    createInterface({ input: child.stdout! }).on("line", (line) => {
      const message = recordOf(parseJson(line))
      if (message.event === "halted") tell({ event: "halted", isStop: message.isStop === true })
      else if (message.event === "hotkey") tell({ event: "hotkey", name: textOf(message.name) })
      else this.#waiting.get(message.id)?.(message)
    })
    this.#ended = new Promise<void>((resolve) => child.once("close", () => resolve())).then(() => {
      const error = this.#lastComplaint || "The desktop's helper has ended."
      for (const answer of this.#waiting.values()) answer({ error })
      tell({ event: "ended" })
    })
  }

  async ask(name: string, args: readonly unknown[], limitMs: number): Promise<unknown> {
    const id = ++this.#lastId
    const answered = new Promise<JsonRecord>((resolve) => this.#waiting.set(id, resolve))
    this.#child.stdin?.write(`${JSON.stringify({ id, name, args })}\n`)
    const { value, error } = await withTimeLimit(answered, limitMs, "The desktop did not answer in time.")
      .catch(async (failure) => {
        await this.end()
        throw failure
      })
      .finally(() => this.#waiting.delete(id))
    if (error !== undefined) throw new Error(textOf(error))
    return value ?? null
  }

  /** At the end of its input it lets go of the mouse and ends. Programs that it has opened for the user stay. */
  async end(): Promise<void> {
    this.#child.stdin?.end()
    await withTimeLimit(this.#ended, END_LIMIT_MS, "stuck").catch(() => this.#child.kill("SIGKILL"))
    await this.#ended
  }
}
