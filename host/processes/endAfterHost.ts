import type { Socket } from "node:net"
import { fileURLToPath } from "node:url"
import { shippedFile } from "../shippedFile.ts"
import { startProgram } from "./startProgram.ts"

// A small shell waits in Node's place. Its input ends when the host does, in whatever way.
const WATCH = 'while read -r line; do pids=$line; done; [ -z "$pids" ] || exec "$0" "$1" $pids'

let watcher: Promise<Socket> | undefined

/** Names all the programs that must not outlive the host. Windows ends them by itself. */
export function endAfterHost(pids: Iterable<number>): void {
  if (process.platform === "win32") return
  const line = `${[...pids].join(" ")}\n`
  watcher ??= startWatcher()
  watcher.then((input) => input.write(line), startAnew)
}

const startAnew = () => {
  watcher = undefined
}

async function startWatcher(): Promise<Socket> {
  const args = ["-c", WATCH, process.execPath, fileURLToPath(shippedFile("endLeftovers.js"))]
  const child = await startProgram("/bin/sh", args, { detached: true, cwd: "/", stdio: ["pipe", "ignore", "ignore"] })
  child.once("exit", startAnew)
  child.unref()
  // The pipes of a child are sockets.
  return (child.stdin as Socket).on("error", () => {}).unref()
}
