import { createRequire } from "node:module"
import { messageOf } from "../../../common/failure.ts"
import { readLines } from "../../processes/readLines.ts"
import { OWN_NAME, type Program, startProgram } from "../../processes/startProgram.ts"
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
  const holder = startProgram(process.execPath, [OWN_NAME, "-e", code], {
    detached: process.platform !== "win32", // Ctrl+C in the host's own terminal must reach the host alone
    stdio: ["pipe", "pipe", "ignore"],
    windowsHide: true,
  })
  let exitCode = 1
  const take = (line: string) => {
    const news = JSON.parse(line) as News // the holder below has written it
    if ("text" in news) data.call(news.text)
    else exitCode = news.code
  }
  const follow = (program: Program) => {
    program.stdin?.on("error", () => {}) // what is sent to a terminal that has ended is dropped
    readLines(program.stdout, (lines) => lines.forEach(take))
    program.once("close", () => exit.call(exitCode))
  }
  holder.then(follow, (error) => {
    data.call(`${messageOf(error)}\r\n`)
    exit.call(exitCode)
  })
  const send = (message: Start | Order) =>
    holder.then(
      (program) => void program.stdin?.write(`${JSON.stringify(message)}\n`),
      () => {}, // told above
    )
  void send(start)
  return {
    write: (text) => void send(["write", text]),
    resize: (cols, rows) => void send(["resize", cols, rows]),
    pause: () => void send(["pause"]),
    resume: () => void send(["resume"]),
    // Without its holder the terminal is gone, and the system ends what runs in it.
    kill: () =>
      void holder.then(
        (program) => program.kill("SIGKILL"),
        () => {},
      ),
    onData: data.add,
    onExit: exit.add,
  }
}

/** Is sent to the holder as text, so it uses nothing around it. */
function holdTerminal(library: NodePty, fs: typeof import("node:fs")): void {
  const tell = (news: News, done = () => {}) => process.stdout.write(`${JSON.stringify(news)}\n`, done)
  const end = (code: number) => tell({ code }, () => process.exit())
  process.on("uncaughtException", (error) => tell({ text: `${error.message}\r\n` }, () => end(1)))
  let begun = ""
  let obey = (line: string) => {
    const terminal = library.spawn(...(JSON.parse(line) as Start))
    keepOpen(terminal)
    terminal.onData((text) => tell({ text }))
    terminal.onExit(({ exitCode }) => end(exitCode))
    const write = "fd" in terminal ? writeInTurns(terminal.fd as number) : (text: string) => terminal.write(text)
    let watch: NodeJS.Timeout | undefined
    obey = (line) => {
      const [order, ...values] = JSON.parse(line) as Order
      if (order === "pause") watch ??= setInterval(resumeAtEnd, 50, terminal)
      else if (order === "resume") watch = void clearInterval(watch)
      try {
        Reflect.apply(order === "write" ? write : terminal[order], terminal, values)
      } catch {} // its program has just ended
    }
  }
  process.stdin.setEncoding("utf8").on("data", (text) => {
    const lines = (begun + text).split("\n")
    begun = lines.pop() ?? ""
    for (const line of lines) obey(line)
  })
  process.stdin.on("close", () => process.exit()) // the host has ended

  /** When nobody has a terminal open at its other end any more, the last that was printed there can get lost. */
  function keepOpen(terminal: object) {
    const { O_RDWR, O_NOCTTY } = fs.constants
    try {
      if ("_pty" in terminal) fs.openSync(terminal._pty as string, O_RDWR | O_NOCTTY)
    } catch {} // not every container shows its terminals as files
  }

  /** The library reads on for 200 ms after its program has ended, so nobody may hold it up then. */
  function resumeAtEnd(terminal: ReturnType<NodePty["spawn"]>) {
    try {
      process.kill(terminal.pid, 0)
    } catch {
      terminal.resume()
    }
  }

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
