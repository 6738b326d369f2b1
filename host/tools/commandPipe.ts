import { randomUUID } from "node:crypto"
import { constants, open as openFile } from "node:fs"
import { open, unlink } from "node:fs/promises"
import { Socket } from "node:net"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { promisify } from "node:util"
import { runProgram } from "../processes/runProgram.ts"

/**
 * A pipe for what a command prints. Node.js gives its children sockets, which scripts cannot open as `/dev/stderr`. It
 * ends when `release` was called and nobody else has it open.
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
    release: () => Promise.all([end.close(), unlink(path)]),
  }
}
