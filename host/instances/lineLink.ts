import type { Socket } from "node:net"
import { isRecord, type JsonRecord, parseJson } from "../../common/json.ts"

/** A connection on which each line is one JSON record. */
export interface LineLink {
  send(message: JsonRecord): void
  end(): void
}

/** `onEnd` is called once, whoever ends it and however. */
export function createLineLink(
  socket: Socket,
  onMessage: (message: JsonRecord) => void,
  onEnd: () => void = () => {},
): LineLink {
  let rest = ""
  socket.setEncoding("utf8").setNoDelay()
  socket.on("data", (text) => {
    const lines = (rest + text).split("\n")
    rest = lines.pop() ?? ""
    for (const line of lines) {
      const message = parseJson(line)
      if (isRecord(message)) onMessage(message)
    }
  })
  socket.on("error", () => {}) // it is closed then
  socket.on("close", onEnd)
  socket.unref()
  return { send: (message) => void socket.write(`${JSON.stringify(message)}\n`), end: () => void socket.destroy() }
}
