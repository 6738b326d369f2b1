import { createServer } from "node:http"
import type { AddressInfo } from "node:net"

export interface BrowserSignIn {
  /** Names the flow in messages. */
  readonly flowName: string
  readonly buildStartUrl: (redirectUri: string) => string
  /** May throw at once, which ends the flow. A later failure only shows as the time-out. */
  readonly openExternal: (url: string) => unknown
  readonly timeoutMs?: number
}

/**
 * Sends the user through a sign-in in the system's browser, which comes back to a page of this computer with a code.
 * Each attempt listens on a port of its own, so one that is still waiting does not block the next.
 */
export function acquireLoopbackCode({
  flowName,
  buildStartUrl,
  openExternal,
  timeoutMs = 300_000,
}: BrowserSignIn): Promise<string> {
  const server = createServer()
  const outcome = new Promise<string>((resolve, reject) => {
    const timer = setTimeout(() => reject(new Error(`${flowName} timed out. Please try again.`)), timeoutMs)
    timer.unref()
    server.once("close", () => clearTimeout(timer))
    server.on("error", reject)
    server.on("request", (request, response) => {
      const target = request.url ?? ""
      if (!URL.canParse(target, "http://127.0.0.1")) return response.writeHead(400).end()
      const url = new URL(target, "http://127.0.0.1")
      if (!url.pathname.startsWith("/callback")) return response.writeHead(404).end()
      const error = url.searchParams.get("error")
      const code = url.searchParams.get("code")
      response.writeHead(200, { "Content-Type": "text/html; charset=utf-8", Connection: "close" })
      response.end(resultPage(error !== null || !code), () => {
        if (error !== null) reject(new Error(`${flowName} failed (${error}).`))
        else if (code) resolve(code)
        else reject(new Error(`${flowName} returned no code.`))
      })
      return undefined
    })
    server.listen(0, "127.0.0.1", () => {
      const { port } = server.address() as AddressInfo
      try {
        Promise.resolve(openExternal(buildStartUrl(`http://127.0.0.1:${port}/callback`))).catch(() => {})
      } catch (error) {
        reject(error)
      }
    })
  })
  return outcome.finally(() => {
    server.close()
    // The browser may still be reading the result, and holds connections that it never used.
    setTimeout(() => server.closeAllConnections(), 1_000).unref()
  })
}

function resultPage(failed: boolean): string {
  const [colour, heading, line] = failed
    ? ["#E5736B", "Sign-in didn’t complete", "Something went wrong. Close this tab and try again from the app."]
    : ["#6AD4A3", "You’re signed in", "You can close this tab and return to Pelmora."]
  return `<!doctype html>
<html lang="en"><head><meta charset="utf-8"><title>Pelmora</title><style>
body { margin: 0; min-height: 100vh; display: grid; place-items: center; background: #0B0C10; color: #C9CCD6; font: 16px/1.5 system-ui, sans-serif }
main { padding: 32px 40px; border: 1px solid #23252E; border-radius: 16px; background: #14161C; text-align: center }
h1 { margin: 0 0 8px; font-size: 20px; color: ${colour} }
p { margin: 0 }
</style></head><body><main><h1>${heading}</h1><p>${line}</p></main></body></html>`
}
