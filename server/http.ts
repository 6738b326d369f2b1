import { timingSafeEqual } from "node:crypto"
import { createServer, type Server as HttpServer, type IncomingMessage, type ServerResponse } from "node:http"
import { isRecord } from "../common/json.ts"
import { NOT_IN_TEAM } from "../common/teamRefusal.ts"
import { type Account, accountById } from "./accounts.ts"
import type { Database } from "./database.ts"
import { logDefect } from "./defects.ts"
import type { Body } from "./fields.ts"
import { notSignedIn, Refusal, refuse } from "./refusals.ts"
import type { Services } from "./services.ts"
import { type Caller, callerOf } from "./sessions.ts"
import { isActiveMember } from "./teams.ts"

const longestBody = 256 * 1024 * 1024
/** For the routes that anybody on the computer, and any web page, can reach. */
const longestOpenBody = 64 * 1024
const keptOpenMs = 60_000
const notThisUser = "This server belongs to another user of this computer."

/** One request, as its handler sees it. */
export interface Call {
  readonly services: Services
  readonly db: Database
  readonly now: number
  /** Whoever sent the token. On a route that needs none, asking for it refuses the request. */
  readonly account: Account
  /** The sign-in whose token was sent: one application on one computer. */
  readonly session: string
  /** The parts of the path that the route leaves open. */
  readonly params: Readonly<Record<string, string>>
  readonly query: URLSearchParams
  readonly body: Body
  readonly headers: IncomingMessage["headers"]
  /** Aborted when the caller hangs up. */
  readonly signal: AbortSignal
}

/**
 * The handler answers a value (200), nothing (204) or a `Reply`. It runs in one transaction up to its first `await`;
 * what it writes after that needs a transaction of its own.
 *
 * Without a fourth element the caller has to be signed in. "open" needs no token, "guest" takes guest passes too, and
 * "computer" takes only the key that programs of this user can read. An "entrance" hands out tokens: a private server
 * wants that key there too.
 */
export type Route = readonly [
  method: string,
  path: string,
  handler: (call: Call) => unknown,
  access?: "open" | "entrance" | "guest" | "computer",
]

export class Reply<Body = unknown> {
  readonly status: number
  readonly body: Body
  readonly headers: Readonly<Record<string, string>>

  constructor(status: number, body: Body, headers: Readonly<Record<string, string>> = {}) {
    this.status = status
    this.body = body
    this.headers = headers
  }
}

export const created = <Body>(value: Body): Reply<Body> => new Reply(201, value)

const jsonType = { "content-type": "application/json; charset=utf-8" }

/** For what the database has as JSON already. */
export const jsonText = (text: string): Reply => new Reply(200, text, jsonType)

/** Bytes or texts that are sent on as they come. */
export class Stream {
  readonly chunks: AsyncIterable<Uint8Array | string>

  constructor(chunks: AsyncIterable<Uint8Array | string>) {
    this.chunks = chunks
  }
}

export const eventStream = (chunks: AsyncIterable<Uint8Array | string>): Reply =>
  new Reply(200, new Stream(chunks), {
    "content-type": "text/event-stream; charset=utf-8",
    "cache-control": "no-cache",
  })

/** A plain page for a person who opened one of this server's addresses in a browser. */
export const page = (title: string, sentence: string): Reply =>
  new Reply(
    200,
    `<!doctype html><html lang="en"><meta charset="utf-8"><title>${title} · Pelmora</title>` +
      `<style>body{font:16px/1.5 system-ui,sans-serif;max-width:34em;margin:20vh auto;padding:0 1.5em;color:#222}</style>` +
      `<h1>${title}</h1><p>${sentence}</p></html>`,
    { "content-type": "text/html; charset=utf-8" },
  )

export function createHttpServer(services: Services, routes: readonly Route[]): HttpServer {
  const find = router(routes)
  const server = createServer((request, response) => {
    answer(services, find, request, response).catch((error) => {
      logDefect("An answer", error)
      response.destroy()
    })
  })
  // A busy server finds a connection idle on which a request has been waiting all the while.
  server.keepAliveTimeout = keptOpenMs
  return server
}

async function answer(services: Services, find: Find, request: IncomingMessage, response: ServerResponse) {
  const hungUp = new AbortController()
  response.on("close", () => hungUp.abort())
  let reply: Reply
  let place = `${request.method}`
  try {
    // A web page can reach this port through a name of its own that points here, but not under this address.
    if (request.headers.host !== new URL(services.base).host) refuse(403, "This address is not served here.")
    const url = new URL(request.url ?? "/", services.base)
    const found = find(request.method ?? "GET", url.pathname)
    if (!found) refuse(501, "This server does not offer that.")
    place = `${request.method} ${found.route[1]}`
    const caller = admit(services, found.route, request)
    const body = await readBody(
      request,
      services.isPrivate && found.route[3] === "open" ? longestOpenBody : longestBody,
    )
    const call: Call = {
      services,
      db: services.db,
      now: services.now(),
      get account() {
        // It may have changed while the request's body was on its way.
        const account = caller?.kind === "account" ? accountById(services.db, caller.account.id) : null
        return account ?? refuse(401, notSignedIn)
      },
      get session() {
        return caller?.kind === "account" ? caller.session : refuse(401, notSignedIn)
      },
      params: found.params,
      query: url.searchParams,
      body,
      headers: request.headers,
      signal: hungUp.signal,
    }
    reply = asReply(await services.db.transaction(() => found.route[2](call)))
  } catch (error) {
    if (hungUp.signal.aborted) return
    reply = failure(error, place)
  }
  await send(response, reply)
}

function admit(services: Services, route: Route, request: IncomingMessage): Caller | null {
  const access = route[3] ?? "account"
  if (access === "open" || (access === "entrance" && !services.isPrivate)) return null
  const token = /^Bearer (.+)$/i.exec(request.headers.authorization ?? "")?.[1] ?? ""
  if (access === "entrance") return isSame(token, services.key) ? null : refuse(403, notThisUser)
  if (access === "computer") return isSame(token, services.key) ? null : refuse(403, "That key is not this server's.")
  const caller = callerOf(services, token)
  if (!caller || (caller.kind === "guest" && access !== "guest")) return refuse(401, notSignedIn)
  const team = request.headers["x-org-id"]
  if (
    typeof team === "string" &&
    !(caller.kind === "account" && isActiveMember(services.db, caller.account.id, team))
  ) {
    refuse(403, NOT_IN_TEAM)
  }
  return caller
}

const isSame = (sent: string, key: string): boolean =>
  Buffer.byteLength(sent) === Buffer.byteLength(key) && timingSafeEqual(Buffer.from(sent), Buffer.from(key))

async function readBody(request: IncomingMessage, longest: number): Promise<Body> {
  const isJson = request.headers["content-type"]?.startsWith("application/json")
  const chunks: Buffer[] = []
  let length = 0
  for await (const chunk of request as AsyncIterable<Buffer>) {
    if (!isJson) refuse(415, "A request's body has to be JSON.")
    length += chunk.length
    if (length > longest) refuse(413, "That is too large to send.")
    chunks.push(chunk)
  }
  if (length === 0) return {}
  let body: unknown
  try {
    body = JSON.parse(Buffer.concat(chunks, length).toString("utf8"))
  } catch {
    refuse(400, "The request's body is not valid JSON.")
  }
  return isRecord(body) ? body : refuse(400, "The request's body has to be a record.")
}

function asReply(value: unknown): Reply {
  return value instanceof Reply ? value : new Reply(value === undefined ? 204 : 200, value)
}

function failure(error: unknown, place: string): Reply {
  if (error instanceof Refusal) return new Reply(error.status, { detail: error.detail })
  logDefect(place, error)
  return new Reply(500, { detail: "The server made a mistake. Please try again." })
}

async function send(response: ServerResponse, { status, body, headers }: Reply): Promise<void> {
  if (response.destroyed) return
  if (body instanceof Stream) {
    response.writeHead(status, headers)
    response.flushHeaders()
    await pour(body, response)
  } else if (typeof body === "string") {
    response.writeHead(status, headers).end(body)
  } else if (body === undefined) {
    response.writeHead(status, headers).end()
  } else {
    response.writeHead(status, { ...jsonType, ...headers })
    response.end(JSON.stringify(body))
  }
}

async function pour({ chunks }: Stream, response: ServerResponse): Promise<void> {
  try {
    for await (const chunk of chunks) {
      if (response.destroyed) return
      if (!response.write(chunk)) await new Promise<void>((resolve) => drained(response, resolve))
    }
    response.end()
  } catch {
    // Headers are out, so a broken connection is the only way left to tell the caller.
    response.destroy()
  }
}

function drained(response: ServerResponse, resolve: () => void): void {
  const done = () => {
    response.off("drain", done)
    response.off("close", done)
    resolve()
  }
  response.on("drain", done)
  response.on("close", done)
}

type Find = (method: string, path: string) => { route: Route; params: Record<string, string> } | null

/** Routes look like "/v1/orgs/:id/members"; a path written out in full wins over one with an open part. */
function router(routes: readonly Route[]): Find {
  const entries = routes
    .map((route) => ({ route, parts: route[1].split("/") }))
    .sort((a, b) => openParts(a.parts) - openParts(b.parts))
  return (method, path) => {
    const parts = path.split("/")
    const entry = entries.find(
      ({ route, parts: wanted }) =>
        route[0] === method &&
        wanted.length === parts.length &&
        wanted.every((part, i) => part.startsWith(":") || part === parts[i]),
    )
    if (!entry) return null
    const params: Record<string, string> = {}
    entry.parts.forEach((part, i) => {
      if (part.startsWith(":")) params[part.slice(1)] = decode(parts[i]!)
    })
    return { route: entry.route, params }
  }
}

const openParts = (parts: readonly string[]): number => parts.filter((part) => part.startsWith(":")).length

function decode(part: string): string {
  try {
    return decodeURIComponent(part)
  } catch {
    return refuse(400, "The address is not valid.")
  }
}
