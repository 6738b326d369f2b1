import { readFileSync } from "node:fs"
import { request } from "node:http"
import { type JsonRecord, parseJson, recordOf, textOf } from "../../common/json.ts"

/** The application is closed, or another program has its old port. */
export class NotRunning extends Error {
  constructor() {
    super("Pelmora is not running. Ask the user to open it, then try again.")
  }
}

/** Asks the running application, which has another port and another token after every start. */
export function askApplication(bridgeFile: string, path: string, body?: JsonRecord): Promise<JsonRecord> {
  const { port, token } = readBridge(bridgeFile)
  return new Promise((resolve, reject) => {
    const text = body && JSON.stringify(body)
    const asked = request(
      {
        host: "127.0.0.1",
        port,
        path,
        method: body ? "POST" : "GET",
        headers: { authorization: `Bearer ${token}`, ...(text && { "content-length": Buffer.byteLength(text) }) },
      },
      (response) => {
        let answer = ""
        response.setEncoding("utf8")
        response.on("data", (piece: string) => {
          answer += piece
        })
        response.on("error", () => reject(new NotRunning()))
        response.on("end", () => {
          const json = parseJson(answer)
          if (json === null || response.statusCode === 401) reject(new NotRunning())
          else resolve(recordOf(json))
        })
      },
    )
    asked.on("error", (error: NodeJS.ErrnoException) =>
      // The application hangs up on a call that is too long for it.
      reject(error.code === "ECONNREFUSED" ? new NotRunning() : new Error("Pelmora did not take the call.")),
    )
    asked.end(text)
  })
}

function readBridge(file: string): { readonly port: number; readonly token: string } {
  try {
    const { port, token } = recordOf(JSON.parse(readFileSync(file, "utf8")))
    if (typeof port === "number" && textOf(token)) return { port, token: textOf(token) }
  } catch {
    // It is written when the application starts.
  }
  throw new NotRunning()
}
