import { randomBytes, timingSafeEqual } from "node:crypto"
import { createServer, type IncomingMessage } from "node:http"
import type { AddressInfo } from "node:net"
import { setTimeout as wait } from "node:timers/promises"
import { isRecord, type JsonRecord } from "../../common/json.ts"
import { getApiClient } from "../api/client.ts"
import { writeAtomicSync } from "../files/writeAtomic.ts"
import type { Host } from "../host.ts"
import { httpFetch } from "../http.ts"

const MAX_BODY_CHARACTERS = 5 * 1024 * 1024

type Answer = readonly [status: number, body: JsonRecord]

/**
 * Lets a test driver on this computer look at the page, act in it and quit the application. It finds port and token in
 * `harness.json`, which the user alone can read.
 */
export function startHarnessServer(host: Host, port: number): void {
  const token = randomBytes(32).toString("hex")
  const isAllowed = (request: IncomingMessage) => {
    const presented = Buffer.from(request.headers.authorization ?? "")
    const expected = Buffer.from(`Bearer ${token}`)
    return presented.length === expected.length && timingSafeEqual(presented, expected)
  }

  const server = createServer(async (request, response) => {
    const [status, body] = isAllowed(request)
      ? await answer(host, request).catch((error: Error): Answer => refusal(500, error.message))
      : refusal(401, "unauthorized")
    response.writeHead(status, { "Content-Type": "application/json" }).end(JSON.stringify(body))
  })
  server.on("error", (error) => console.error("[harness] server error:", error.message))
  server.listen(port, "127.0.0.1", () => {
    const { port: listeningPort } = server.address() as AddressInfo
    const discovery = JSON.stringify({ port: listeningPort, token })
    writeAtomicSync(host.dataFile("harness.json"), discovery, { mode: 0o600 })
    console.log(`[harness] control server on 127.0.0.1:${listeningPort} (userData: ${host.shell.paths.userData()})`)
  })
  server.unref()
}

async function answer(host: Host, request: IncomingMessage): Promise<Answer> {
  const body = await readBody(request)
  switch (`${request.method} ${request.url}`) {
    case "GET /health":
      return [
        200,
        {
          ok: true,
          ready: host.shell.windows.current() !== null,
          signedIn: getApiClient()?.isSignedIn() ?? false,
          userData: host.shell.paths.userData(),
        },
      ]
    case "POST /eval":
      return evaluate(host, body.code)
    case "POST /quit":
      // The answer goes out first.
      void wait(50).then(() => host.shell.life.quit())
      return [200, { ok: true }]
    case "POST /apicall":
      return callApi(body)
    default:
      return refusal(404, "unknown route")
  }
}

async function evaluate(host: Host, code: unknown): Promise<Answer> {
  const window = host.shell.windows.current()
  if (!window || window.destroyed) return refusal(503, "no window")
  if (typeof code !== "string" || !code) return refusal(400, "code required")
  try {
    return [200, { ok: true, result: await window.evaluate(code) }]
  } catch (error) {
    return [200, { ok: false, error: (error as Error).message }]
  }
}

async function callApi({ path, method, body }: JsonRecord): Promise<Answer> {
  if (typeof path !== "string" || !path.startsWith("/")) return refusal(400, "path must start with /")
  const api = getApiClient()
  const token = await api?.getAccessToken()
  if (!api || !token) return refusal(401, "not signed in")
  const headers = { Accept: "application/json", Authorization: `Bearer ${token}` }
  const response = await httpFetch(api.apiBase + path, {
    method: typeof method === "string" ? method : "GET",
    headers: body === undefined ? headers : { ...headers, "Content-Type": "application/json" },
    body: body === undefined ? undefined : JSON.stringify(body),
  })
  return [200, { ok: response.ok, status: response.status, data: await response.json().catch(() => null) }]
}

async function readBody(request: IncomingMessage): Promise<JsonRecord> {
  let text = ""
  for await (const piece of request.setEncoding("utf8")) {
    text += piece
    if (text.length > MAX_BODY_CHARACTERS) throw new Error("body too large")
  }
  const body: unknown = text ? JSON.parse(text) : {}
  return isRecord(body) ? body : {}
}

const refusal = (status: number, error: string): Answer => [status, { ok: false, error }]
