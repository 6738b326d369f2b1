import { join } from "node:path"
import type { Host } from "../host.ts"
import type { Launch } from "../launch.ts"
import type { Shell } from "../shell/shell.ts"
import { answerStream } from "./streams.ts"

/** Puts the bridge's types over the shell's transport. */
export function createHost(shell: Shell, launch: Launch): Host {
  const { bridge, life, paths } = shell
  type AnyFunction = (...args: unknown[]) => unknown
  return {
    shell,
    launch,
    dataFile: (name) => join(paths.userData(), name),
    // What a page sends has the types of the member that it called; see common/bridge.ts.
    handle: (name, answer) => bridge.handle(name, (args) => (answer as AnyFunction)(...args)),
    handleFrom: (name, answer) => bridge.handle(name, (args, from) => (answer as AnyFunction)(from, ...args)),
    listen: (name, take) => bridge.listen(name, (args) => void (take as AnyFunction)(...args)),
    stream: (name, run) => answerStream(bridge, name, run),
    fact: (name, read) => bridge.fact(name, read),
    push: (name, ...values) => bridge.push(name, ...values),
    onReady: (start) => life.onReady(start),
    onDrawn: (start) => life.onDrawn(start),
    onQuit: (stop) => life.onBeforeQuit(stop),
  }
}
