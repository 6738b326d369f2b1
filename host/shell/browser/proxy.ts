import { lookup } from "node:dns"
import http, { type IncomingMessage, type ServerResponse } from "node:http"
import net, { type AddressInfo, type LookupFunction, type Socket } from "node:net"

/**
 * The only road from a browser to the network. Requests of pages are answered before they get here or have been
 * admitted there; what comes in any case are sockets, and the browser calling its maker.
 */
export interface NetworkProxy {
  readonly port: number
  /** Why the last connection to a host has failed, as the system names it ("ENOTFOUND"). */
  failureOf(host: string): string | undefined
  close(): void
}

/**
 * `allow` sees an address without a path, since more is not known of a socket. With `explains` a failure is a page that
 * says why, for programs that nobody tells otherwise.
 */
export async function startProxy(allow: (url: string) => boolean, { explains = false } = {}): Promise<NetworkProxy> {
  const failures = new Map<string, string>()
  const sockets = new Set<Socket>()

  function connectTo(host: string, port: number): Socket {
    const socket = net.connect({ host, port, lookup: lookupAllowed(allow) })
    sockets.add(socket)
    socket.once("connect", () => failures.delete(host))
    socket.once("error", (error: NodeJS.ErrnoException) => failures.set(host, error.code ?? "FAILED"))
    socket.once("close", () => sockets.delete(socket))
    return socket
  }

  /** A secure request, or a socket of any kind. */
  function openTunnel(request: IncomingMessage, client: Socket, first: Buffer): void {
    client.on("error", () => client.destroy())
    const target = parseTarget(`${Number(request.url?.split(":").at(-1)) === 80 ? "http" : "https"}://${request.url}`)
    if (!target || !allow(target.href)) return void client.end("HTTP/1.1 403 Forbidden\r\n\r\n")
    const server = connectTo(hostOf(target), portOf(target))
    server.once("connect", () => {
      client.write("HTTP/1.1 200 Connection established\r\n\r\n")
      server.write(first)
      server.pipe(client).pipe(server)
    })
    server.on("error", () => client.end("HTTP/1.1 502 Bad Gateway\r\n\r\n"))
    client.on("close", () => server.destroy())
    server.on("close", () => client.destroy())
  }

  function refuse(response: ServerResponse, status: number, reason: string): void {
    if (!explains) response.writeHead(status).end()
    else response.writeHead(status, { "Content-Type": "text/plain; charset=utf-8" }).end(`${reason}\n`)
  }

  function forward(request: IncomingMessage, response: ServerResponse): void {
    const target = parseTarget(request.url ?? "")
    if (target?.protocol !== "http:" || !allow(target.href)) {
      return void refuse(response, 403, `${request.url} may not be opened from here.`)
    }
    const { "proxy-connection": _, ...headers } = request.headers
    const onward = http.request(target, {
      method: request.method,
      headers,
      createConnection: () => connectTo(hostOf(target), portOf(target)),
    })
    onward.on("response", (answer) =>
      failAlone(response, () => {
        response.writeHead(answer.statusCode as number, answer.statusMessage, answer.rawHeaders)
        answer.on("error", () => response.destroy()).pipe(response)
      }),
    )
    onward.on("upgrade", () => response.destroy()) // nobody has asked for one, and no answer would follow
    // Without an answer the page sees a failed connection, not somebody's error page.
    onward.on("error", (error: NodeJS.ErrnoException) => {
      if (!explains || response.headersSent) return void response.destroy()
      refuse(response, 502, `${target.host} cannot be reached: ${error.code ?? error.message}.`)
    })
    response.on("close", () => onward.destroy())
    request.pipe(onward)
  }

  const server = http.createServer((request, response) => failAlone(response, () => forward(request, response)))
  server.on("connect", openTunnel)
  server.on("connection", (socket) => {
    sockets.add(socket)
    socket.once("close", () => sockets.delete(socket))
  })
  server.unref()
  await new Promise<void>((resolve, reject) => {
    server.once("error", reject)
    server.listen(0, "127.0.0.1", resolve)
  })
  return {
    port: (server.address() as AddressInfo).port,
    failureOf: (host) => failures.get(host),
    close() {
      server.close()
      for (const socket of sockets) socket.destroy()
    },
  }
}

/** Node reads heads that it refuses to write, such as one with the status 099. */
function failAlone(response: ServerResponse, step: () => void): void {
  try {
    step()
  } catch {
    response.destroy()
  }
}

const LOOPBACK = new net.BlockList()
LOOPBACK.addSubnet("127.0.0.0", 8)
LOOPBACK.addAddress("0.0.0.0")
LOOPBACK.addAddress("::1", "ipv6")
LOOPBACK.addAddress("::", "ipv6")

/** A public name may lead to this computer or into its network; such an answer counts as none. */
function lookupAllowed(allow: (url: string) => boolean): LookupFunction {
  return (host, options, done) => {
    lookup(host, { ...options, all: true }, (error, found) => {
      if (error) return done(error, [])
      const isLocalName = /(^|\.)localhost$/i.test(host)
      const allowed = found.filter(({ address, family }) => {
        const isLoopback = LOOPBACK.check(address, family === 6 ? "ipv6" : "ipv4")
        return isLoopback ? isLocalName : allow(`http://${family === 6 ? `[${address}]` : address}/`)
      })
      const first = allowed[0]
      if (!first) return done(Object.assign(new Error(`${host} is refused`), { code: "EREFUSED" }), [])
      if (options.all) done(null, allowed)
      else done(null, first.address, first.family)
    })
  }
}

function parseTarget(address: string): URL | null {
  try {
    return new URL(address)
  } catch {
    return null
  }
}

const hostOf = (url: URL) => url.hostname.replace(/^\[|\]$/g, "")
const portOf = (url: URL) => Number(url.port) || (url.protocol === "http:" ? 80 : 443)
