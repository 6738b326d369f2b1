import type { Socket } from "node:net"
import type { Readable } from "node:stream"

const KEPT_LENGTH = 4000

/** Reads on in a program's error output, which never keeps the host alive. The answer gives its last line so far. */
export function keepLastLine(errors: Readable): () => string {
  let tail = ""
  errors.setEncoding("utf8").on("data", (text) => {
    tail = (tail + text).slice(-KEPT_LENGTH)
  })
  ;(errors as Socket).unref() // the pipes of a child are sockets
  return () => tail.trim().split("\n").at(-1) ?? ""
}
