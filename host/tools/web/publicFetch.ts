import { lookup } from "node:dns/promises"
import { Agent, buildConnector, fetch, type Response } from "undici"
import { publicAddresses, type Resolve } from "./address.ts"

/** The ways to the network; tests hand in made-up ones. */
export interface Network {
  readonly resolve: Resolve
  readonly connect: buildConnector.connector
}

const systemNetwork: Network = {
  resolve: async (name) => (await lookup(name, { all: true })).map(({ address }) => address),
  connect: buildConnector({ timeout: 15_000 }),
}

export interface FetchedPage {
  /** After all redirects. */
  readonly address: string
  /** In lower case, without parameters; "" when the server names none. */
  readonly type: string
  readonly charset: string
  readonly bytes: Buffer
}

const TIME_LIMIT_MS = 30_000
const MAX_BYTES = 10_000_000
const MAX_REDIRECTS = 5

/** Fetches from public addresses alone, whatever the address, its name or a redirect tries to lead to. */
export async function fetchPublicPage(url: string, network = systemNetwork): Promise<FetchedPage> {
  // The connection is made to the very addresses that were tested, so that a name cannot change its mind in between.
  const connect: buildConnector.connector = (options, done) => {
    publicAddresses(options.hostname, network.resolve)
      .then((addresses) => connectToFirst(addresses, options, network.connect))
      .then(
        (socket) => done(null, socket),
        (error) => done(error, null),
      )
  }
  const agent = new Agent({ connect })
  const signal = AbortSignal.timeout(TIME_LIMIT_MS)
  try {
    let address = url
    for (let redirects = 0; redirects <= MAX_REDIRECTS; redirects++) {
      const place = webAddress(address)
      const response = await fetch(place, {
        dispatcher: agent,
        signal,
        redirect: "manual",
        headers: {
          accept: "text/html, text/markdown, text/plain, application/json;q=0.9, */*;q=0.5",
          "user-agent": "Mozilla/5.0 (compatible; Pelmora)",
        },
      })
      const next = response.headers.get("location")
      if (response.status >= 300 && response.status < 400 && next) {
        await response.body?.cancel()
        address = URL.parse(next, place.href)?.href ?? next
        continue
      }
      if (!response.ok) throw new Error(`${place.href} answered ${response.status}.`)
      return { address: place.href, ...contentType(response), bytes: await readBytes(response, place.href) }
    }
    throw new Error(`${url} leads from one address to the next without end.`)
  } catch (error) {
    throw worded(error, url)
  } finally {
    void agent.destroy()
  }
}

function webAddress(address: string): URL {
  const url = URL.parse(address)
  if (url?.protocol !== "http:" && url?.protocol !== "https:")
    throw new Error("Only http:// and https:// addresses can be fetched.")
  url.username = ""
  url.password = ""
  return url
}

type Socket = NonNullable<Parameters<buildConnector.Callback>[1]>

async function connectToFirst(
  addresses: readonly string[],
  options: buildConnector.Options,
  connect: buildConnector.connector,
): Promise<Socket> {
  let failure = new Error("There is no address to connect to.")
  for (const hostname of addresses) {
    try {
      return await new Promise<Socket>((resolve, reject) => {
        connect({ ...options, hostname }, (error, socket) => (socket ? resolve(socket) : reject(error)))
      })
    } catch (error) {
      failure = error as Error
    }
  }
  throw failure
}

function contentType(response: Response): { type: string; charset: string } {
  const header = response.headers.get("content-type") ?? ""
  return {
    type: header.split(";")[0]!.trim().toLowerCase(),
    charset: /charset\s*=\s*"?([\w.:-]+)/i.exec(header)?.[1] ?? "",
  }
}

/** Counts what comes out of a compressed answer too. */
async function readBytes(response: Response, address: string): Promise<Buffer> {
  const pieces: Uint8Array[] = []
  let length = 0
  for await (const piece of response.body ?? []) {
    length += piece.length
    if (length > MAX_BYTES)
      throw new Error(`${address} is larger than 10 MB. Download it with run_shell and read the file.`)
    pieces.push(piece)
  }
  return Buffer.concat(pieces)
}

function worded(error: unknown, url: string): Error {
  const { name, message, cause } = error as Error
  if (name === "TimeoutError") return new Error(`${url} did not answer within 30 s.`)
  // The library wraps what went wrong with the connection.
  if (message !== "fetch failed" || !(cause instanceof Error)) return error as Error
  const { code } = cause as NodeJS.ErrnoException
  return code === undefined ? cause : new Error(`${url} could not be reached (${code}).`)
}
