import { randomUUID } from "node:crypto"
import { constants, open as openFile } from "node:fs"
import { open, unlink } from "node:fs/promises"
import { Socket } from "node:net"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { promisify } from "node:util"
import { runProgram } from "../processes/runProgram.ts"
import { startProgram } from "../processes/startProgram.ts"

/** Reads the pipe until all have ended that print into it. It opens both ends first, so that it waits for nobody. */
const READ_ON = 'exec 3<>"$1" 4<"$1" 3>&-; rm "$1"; exec cat <&4 >/dev/null'

/**
 * A pipe for what a command prints. Node.js gives its children sockets, which scripts cannot open as `/dev/stderr`. It
 * ends when `release` was called and nobody else has it open. Then one of the other two takes it away.
 */
export async function openCommandPipe() {
  const path = join(tmpdir(), `pelmora-pipe-${randomUUID()}`)
  const made = await runProgram("mkfifo", ["-m", "600", path], { timeoutMs: 10_000 })
  if (made.code !== 0) throw new Error(`The command could not be started. ${made.errors.trim()}`)
  const fd = await promisify(openFile)(path, constants.O_RDONLY | constants.O_NONBLOCK)
  // Without it the pipe would end before the command has opened it.
  const end = await open(path, constants.O_WRONLY | constants.O_NONBLOCK)
  return {
    path,
    output: new Socket({ fd, readable: true, writable: false }),
    release: () => end.close(),
    remove: () => unlink(path),
    /** A server that was left behind would end at its next line, when nobody reads it after the application has quit. */
    async leave(): Promise<void> {
      const reader = await startProgram("/bin/sh", ["-c", READ_ON, "sh", path], {
        cwd: "/",
        detached: true,
        stdio: "ignore",
      })
      reader.unref()
    },
  }
}
