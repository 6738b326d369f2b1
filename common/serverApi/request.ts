import { ServerError } from "./serverError.ts"

/** One request to the account's server, as a method of the client describes it, and what the server answers. */
export interface ServerRequest<Answer = unknown> {
  readonly method: "GET" | "POST" | "PUT" | "PATCH" | "DELETE"
  /** With its query. */
  readonly path: string
  readonly body?: unknown
  readonly headers?: Readonly<Record<string, string>>
  readonly timeoutMs?: number
  /** Sent without the account's token. */
  readonly open?: true
  /** What the caller gets of the answer. */
  readonly read?: (answer: unknown) => Answer
}

export const get = <Answer>(path: string): ServerRequest<Answer> => ({ method: "GET", path })
export const post = <Answer>(path: string, body?: unknown): ServerRequest<Answer> => ({ method: "POST", path, body })
export const put = <Answer>(path: string, body?: unknown): ServerRequest<Answer> => ({ method: "PUT", path, body })
export const patch = <Answer>(path: string, body?: unknown): ServerRequest<Answer> => ({ method: "PATCH", path, body })
export const remove = (path: string): ServerRequest<null> => ({ method: "DELETE", path })

export const open = <Answer>(request: ServerRequest<Answer>): ServerRequest<Answer> => ({ ...request, open: true })

/** Runs the request under a team instead of the account itself. */
export const underTeam = <Answer>(
  request: ServerRequest<Answer>,
  orgId: string | null | undefined,
): ServerRequest<Answer> => (orgId ? { ...request, headers: { "X-Org-Id": orgId } } : request)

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
