import { setTimeout as wait } from "node:timers/promises"
import { runTool } from "./runTool.ts"

/** The user's own mouse and keyboard. */
export interface ScreenInput {
  click(
    x: number,
    y: number,
    button: "left" | "middle" | "right",
    count: number,
    modifiers: readonly string[],
  ): Promise<void>
  move(x: number, y: number): Promise<void>
  drag(from: readonly [number, number], to: readonly [number, number]): Promise<void>
  hold(isDown: boolean): Promise<void>
  press(key: string, repeat: number): Promise<void>
  holdKey(key: string, ms: number): Promise<void>
  type(text: string): Promise<void>
  scroll(direction: string, notches: number): Promise<void>
  /** Whether somebody else has moved the mouse since its last use here. */
  wasTaken(): Promise<boolean>
}

const BUTTONS = { left: "1", middle: "2", right: "3" }
const WHEEL: Readonly<Record<string, string>> = { up: "4", down: "5", left: "6", right: "7" }
const KEYS: ReadonlyMap<string, string> = new Map(
  Object.entries({
    enter: "Return",
    esc: "Escape",
    escape: "Escape",
    space: "space",
    tab: "Tab",
    backspace: "BackSpace",
    del: "Delete",
    pageup: "Prior",
    pagedown: "Next",
    arrowup: "Up",
    arrowdown: "Down",
    arrowleft: "Left",
    arrowright: "Right",
    control: "ctrl",
    cmd: "super",
    command: "super",
    meta: "super",
    win: "super",
  }),
)
const TOLERANCE_PX = 4

export function createScreenInput(): ScreenInput {
  let last: readonly [number, number] | null = null

  async function mouse(...args: readonly string[]): Promise<void> {
    await runTool("xdotool", args)
    last = await pointer()
  }
  const moveTo = (x: number, y: number) => ["mousemove", "--sync", String(Math.round(x)), String(Math.round(y))]

  return {
    async click(x, y, button, count, modifiers) {
      const keys = modifiers.map(keyName)
      await mouse(
        ...moveTo(x, y),
        ...keys.flatMap((key) => ["keydown", key]),
        ...["click", "--repeat", String(count), "--delay", "80", BUTTONS[button]],
        ...keys.flatMap((key) => ["keyup", key]),
      )
    },
    move: (x, y) => mouse(...moveTo(x, y)),
    async drag(from, to) {
      await mouse(...moveTo(...from), "mousedown", "1")
      for (let step = 1; step <= 10; step++) {
        await mouse(...moveTo(from[0] + ((to[0] - from[0]) * step) / 10, from[1] + ((to[1] - from[1]) * step) / 10))
      }
      await mouse("mouseup", "1")
    },
    hold: (isDown) => mouse(isDown ? "mousedown" : "mouseup", "1"),
    async press(key, repeat) {
      await runTool("xdotool", ["key", "--clearmodifiers", "--repeat", String(repeat), "--delay", "60", keyName(key)])
    },
    async holdKey(key, ms) {
      await runTool("xdotool", ["keydown", keyName(key)])
      await wait(ms)
      await runTool("xdotool", ["keyup", keyName(key)])
    },
    // Through the standard input: arguments can be read by every program of the computer.
    async type(text) {
      await runTool("xdotool", ["type", "--clearmodifiers", "--delay", "8", "--file", "-"], text)
    },
    scroll: (direction, notches) => mouse("click", "--repeat", String(notches), WHEEL[direction] ?? "5"),
    async wasTaken() {
      if (!last) return false
      const [x, y] = await pointer()
      return Math.abs(x - last[0]) > TOLERANCE_PX || Math.abs(y - last[1]) > TOLERANCE_PX
    },
  }
}

async function pointer(): Promise<readonly [number, number]> {
  const place = await runTool("xdotool", ["getmouselocation", "--shell"])
  return [Number(/X=(\d+)/.exec(place)?.[1]), Number(/Y=(\d+)/.exec(place)?.[1])]
}

/** "Ctrl+S" as the X server knows it. */
export function keyName(spec: string): string {
  if (spec === "+") return "plus"
  const parts = spec.split("+").map((part) => part.trim())
  return parts
    .map((part) => KEYS.get(part.toLowerCase()) ?? (/^(?:alt|ctrl|shift)$/i.test(part) ? part.toLowerCase() : part))
    .join("+")
}
