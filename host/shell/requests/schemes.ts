import type { Protocol } from "devtools-protocol"
import { toPrivateAddress, translateHtml, translatePolicy } from "../address.ts"
import type { SchemeAnswer, SchemeRequest, Schemes } from "../shell.ts"

export interface SchemeRegistry extends Schemes {
  /** Null: the address belongs to no private scheme. */
  answer(request: Protocol.Network.Request): Promise<SchemeAnswer> | null
}

type Handler = (request: SchemeRequest) => SchemeAnswer | Promise<SchemeAnswer>

const NOT_FOUND: SchemeAnswer = { status: 404, headers: { "Content-Type": "text/plain" }, body: "Not found" }

export function createSchemes(): SchemeRegistry {
  const declared = new Set<string>()
  const handlers = new Map<string, Handler>()

  async function ask(scheme: string, request: SchemeRequest): Promise<SchemeAnswer> {
    const handler = handlers.get(scheme)
    if (!handler) return NOT_FOUND
    try {
      return translate(await handler(request))
    } catch {
      return { status: 500 }
    }
  }

  return {
    declare(list) {
      for (const { scheme } of list) declared.add(scheme)
    },
    handle: (scheme, fn) => void handlers.set(scheme, fn),
    answer({ url, method, headers }) {
      const address = toPrivateAddress(url)
      const scheme = address?.slice(0, address.indexOf(":"))
      if (!address || !scheme || !declared.has(scheme)) return null
      const lowerCase = Object.entries(headers).map(([name, value]) => [name.toLowerCase(), value])
      return ask(scheme, { url: address, method, headers: Object.fromEntries(lowerCase) })
    },
  }
}

/** Puts an answer into the form that the browser can use; the areas need not know it. */
async function translate(answer: SchemeAnswer): Promise<SchemeAnswer> {
  const headers: Record<string, string> = {}
  let isHtml = false
  for (const [name, value] of Object.entries(answer.headers ?? {})) {
    const lower = name.toLowerCase()
    headers[name] = lower === "content-security-policy" ? translatePolicy(value) : value
    if (lower === "content-type") isHtml = value.startsWith("text/html")
  }
  if (!isHtml) return { ...answer, headers }
  const { body } = answer
  if (typeof body === "string") return { ...answer, headers, body: translateHtml(body) }
  if (body instanceof Uint8Array) return { ...answer, headers, body: translateHtml(Buffer.from(body).toString()) }
  return { ...answer, headers }
}
