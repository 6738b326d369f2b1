import { createRequire } from "node:module"
import type { PtyFacility } from "../shell.ts"

type NodePty = typeof import("@lydell/node-pty")

/** Null: no build of the library runs on this computer. */
export function loadPty(): PtyFacility | null {
  const require = createRequire(import.meta.url)
  for (const name of ["@lydell/node-pty", "node-pty"]) {
    try {
      return facility(require(name) as NodePty)
    } catch {} // the next one may run
  }
  return null
}

function facility(library: NodePty): PtyFacility {
  return {
    start(program, args, options) {
      const terminal = library.spawn(program, args, options)
      let hasExited = false
      terminal.onExit(() => {
        hasExited = true
      })
      return {
        write: (text) => terminal.write(text),
        resize(cols, rows) {
          if (!hasExited) terminal.resize(cols, rows) // fails afterwards
        },
        pause: () => terminal.pause(),
        resume: () => terminal.resume(),
        kill() {
          if (!hasExited) terminal.kill()
        },
        onData(fn) {
          const subscription = terminal.onData(fn)
          return () => subscription.dispose()
        },
        onExit(fn) {
          const subscription = terminal.onExit(({ exitCode }) => fn(exitCode))
          return () => subscription.dispose()
        },
      }
    },
  }
}
