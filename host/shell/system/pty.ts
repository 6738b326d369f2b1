import { spawn } from "node:child_process"
import { createRequire } from "node:module"
import { createListeners } from "../listeners.ts"
import type { Pty, PtyFacility } from "../shell.ts"

type NodePty = typeof import("@lydell/node-pty")
type Start = Parameters<PtyFacility["start"]>
type Order = ["write", string] | ["resize", number, number] | ["pause"] | ["resume"] | ["kill"]
type News = { readonly text: string } | { readonly code: number }

/** Null: no build of the library runs on this computer. */
export function loadPty(): PtyFacility | null {
  const require = createRequire(import.meta.url)
  for (const name of ["@lydell/node-pty", "node-pty"]) {
    try {
      require(name)
      const library = require.resolve(name)
      return { start: (...start) => startTerminal(library, start) }
    } catch {} // the next one may run
  }
  return null
}

/**
 * Whoever holds a terminal hands it on to every program that it starts later, which could then type into it; Node has
 * no way to prevent that. So each terminal is held by a small process that starts nothing else and ends with the host.
 */
function startTerminal(library: string, start: Start): Pty {
  const data = createListeners<[string]>()
  const exit = createListeners<[number]>()
  const holder = spawn(process.execPath, ["-e", `(${holdTerminal})(require(${JSON.stringify(library)}))`], {
    detached: process.platform !== "win32", // Ctrl+C in the host's own terminal must reach the host alone
    stdio: ["ignore", "ignore", "ignore", "ipc"],
    windowsHide: true,
  })
  let code = 1
  holder.on("message", (news: News) => {
    if ("text" in news) data.call(news.text)
    else code = news.code
  })
  holder.on("error", (error) => data.call(`${error.message}\r\n`))
  holder.once("close", () => exit.call(code))
  // What is sent to a terminal that has ended is dropped.
  const send = (message: Start | Order) => void (holder.connected && holder.send(message, () => {}))
  send(start)
  return {
    write: (text) => send(["write", text]),
    resize: (cols, rows) => send(["resize", cols, rows]),
    pause: () => send(["pause"]),
    resume: () => send(["resume"]),
    kill: () => send(["kill"]),
    onData: data.add,
    onExit: exit.add,
  }
}

/** Is sent to the holder as text, so it uses nothing around it. */
function holdTerminal(library: NodePty): void {
  const tell = (news: News, done = () => {}) => process.send?.(news, undefined, undefined, done)
  const end = (code: number) => tell({ code }, () => process.exit())
  process.on("disconnect", () => process.exit())
  process.on("uncaughtException", (error) => tell({ text: `${error.message}\r\n` }, () => end(1)))
  process.once("message", (start: Start) => {
    const terminal = library.spawn(...start)
    terminal.onData((text) => tell({ text }))
    terminal.onExit(({ exitCode }) => end(exitCode))
    process.on("message", ([order, ...values]: Order) => {
      try {
        Reflect.apply(terminal[order], terminal, values)
      } catch {} // its program has just ended
    })
  })
}
