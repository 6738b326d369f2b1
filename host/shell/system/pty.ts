import { spawn } from "node:child_process"
import { createRequire } from "node:module"
import { createListeners } from "../listeners.ts"
import type { Pty, PtyFacility } from "../shell.ts"

type NodePty = typeof import("@lydell/node-pty")
type Start = Parameters<PtyFacility["start"]>
type Order = ["write", string] | ["resize", number, number] | ["pause"] | ["resume"]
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
  const code = `(${holdTerminal})(require(${JSON.stringify(library)}), require("node:fs"))`
  const holder = spawn(process.execPath, ["-e", code], {
    detached: process.platform !== "win32", // Ctrl+C in the host's own terminal must reach the host alone
    stdio: ["ignore", "ignore", "ignore", "ipc"],
    windowsHide: true,
  })
  let exitCode = 1
  holder.on("message", (news: News) => {
    if ("text" in news) data.call(news.text)
    else exitCode = news.code
  })
  holder.on("error", (error) => data.call(`${error.message}\r\n`))
  holder.once("close", () => exit.call(exitCode))
  // What is sent to a terminal that has ended is dropped.
  const send = (message: Start | Order) => void (holder.connected && holder.send(message, () => {}))
  send(start)
  return {
    write: (text) => send(["write", text]),
    resize: (cols, rows) => send(["resize", cols, rows]),
    pause: () => send(["pause"]),
    resume: () => send(["resume"]),
    // Without its holder the terminal is gone, and the system ends what runs in it.
    kill: () => void holder.kill("SIGKILL"),
    onData: data.add,
    onExit: exit.add,
  }
}

/** Is sent to the holder as text, so it uses nothing around it. */
function holdTerminal(library: NodePty, fs: typeof import("node:fs")): void {
  const tell = (news: News, done = () => {}) => process.send?.(news, undefined, undefined, done)
  const end = (code: number) => tell({ code }, () => process.exit())
  process.on("disconnect", () => process.exit())
  process.on("uncaughtException", (error) => tell({ text: `${error.message}\r\n` }, () => end(1)))
  process.once("message", (start: Start) => {
    const terminal = library.spawn(...start)
    terminal.onData((text) => tell({ text }))
    terminal.onExit(({ exitCode }) => end(exitCode))
    const write = "fd" in terminal ? writeInTurns(terminal.fd as number) : (text: string) => terminal.write(text)
    process.on("message", ([order, ...values]: Order) => {
      try {
        Reflect.apply(order === "write" ? write : terminal[order], terminal, values)
      } catch {} // its program has just ended
    })
  })

  /**
   * The library's own way waits until the program has read a whole text, and takes none of its output meanwhile. A
   * program that prints while it reads then waits as well, and neither ever goes on.
   */
  function writeInTurns(terminal: number) {
    const waiting: Buffer[] = []
    let pauseMs = 1
    const writeNext = () => {
      const next = waiting[0]
      if (!next) return
      fs.write(terminal, next, (error, length) => {
        if (error && error.code !== "EAGAIN") waiting.length = 0
        else if (error) {
          // The program has to read first, which may take it long.
          setTimeout(writeNext, pauseMs)
          pauseMs = Math.min(2 * pauseMs, 100)
        } else {
          pauseMs = 1
          if (length < next.length) waiting[0] = next.subarray(length)
          else waiting.shift()
          writeNext()
        }
      })
    }
    return (text: string) => {
      if (waiting.push(Buffer.from(text)) === 1) writeNext()
    }
  }
}
