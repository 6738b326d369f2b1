import { ServerError } from "./serverError.ts"

/** One request to the account's server, as a method of the client describes it. */
export interface ServerRequest {
  readonly method: "GET" | "POST" | "PUT" | "PATCH" | "DELETE"
  /** With its query. */
  readonly path: string
  readonly body?: unknown
  readonly headers?: Readonly<Record<string, string>>
  readonly timeoutMs?: number
  /** Sent without the account's token. */
  readonly open?: true
  /** What the caller gets of the answer. */
  readonly read?: (answer: unknown) => unknown
}

export const get = (path: string): ServerRequest => ({ method: "GET", path })
export const post = (path: string, body?: unknown): ServerRequest => ({ method: "POST", path, body })
export const put = (path: string, body?: unknown): ServerRequest => ({ method: "PUT", path, body })
export const patch = (path: string, body?: unknown): ServerRequest => ({ method: "PATCH", path, body })
export const remove = (path: string): ServerRequest => ({ method: "DELETE", path })

export const open = (request: ServerRequest): ServerRequest => ({ ...request, open: true })

/** Runs the request under a team instead of the account itself. */
export const underTeam = (request: ServerRequest, orgId: string | null | undefined): ServerRequest =>
  orgId ? { ...request, headers: { "X-Org-Id": orgId } } : request

/** A path whose parts are encoded as they are filled in. */
export const path = (texts: TemplateStringsArray, ...parts: readonly string[]): string =>
  texts.reduce((whole, text, i) => whole + pathPart(String(parts[i - 1])) + text)

/** In any encoding "." and ".." would lead to another address, where the same request does something else. */
function pathPart(text: string): string {
  if (text === "." || text === "..") throw new ServerError(`There is nothing called "${text}".`, 404)
  return encodeURIComponent(text)
}

type QueryValue = string | number | boolean | null | undefined

/** Leaves out what is empty, 0 or false, except for what is `always` sent. */
export const query = (
  values: Readonly<Record<string, QueryValue>>,
  always: Readonly<Record<string, QueryValue>> = {},
) => fullQuery({ ...always, ...Object.fromEntries(Object.entries(values).filter(([, value]) => value)) })

export function fullQuery(values: Readonly<Record<string, QueryValue>>): string {
  const pairs = Object.entries(values).map(([name, value]) => `${name}=${encodeURIComponent(String(value))}`)
  return pairs.length > 0 ? `?${pairs.join("&")}` : ""
}
