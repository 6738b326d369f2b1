import { isRecord } from "../../common/json.ts"
import type { TokenPair } from "../../common/records/account.ts"
import { methods, pageMethodNames, type SignInMethods } from "../../common/serverApi/index.ts"
import { open, post, type ServerRequest } from "../../common/serverApi/request.ts"
import { type ServerAddress, Session, type SignInStorage } from "./session.ts"
import { createSignIn } from "./signIn.ts"

type Methods = {
  readonly [Name in keyof typeof methods]: (...args: Parameters<(typeof methods)[Name]>) => Promise<unknown>
}

/**
 * The host's one way to the account's server. Every method answers what the server sent (null for nothing) and fails
 * with a `ServerError`.
 */
export interface ApiClient extends Methods, SignInMethods {
  /** Final once any request, or `getAccessToken`, has been answered. */
  readonly apiBase: string
  /** True also when the sign-in has expired: only the server can tell. */
  isSignedIn(): boolean
  getRemember(): boolean
  setRemember(remember: unknown): void
  /** Renewed first when it is about to expire; null when nobody is signed in. */
  getAccessToken(): Promise<string | null>
  /** All callers share the one refresh that is under way. */
  refresh(): Promise<TokenPair>
  /** A token for the model proxy alone, for the welcome before the first sign-in; null when the server gives none. */
  getGuestToken(): Promise<string | null>
}

export interface ApiClientOptions {
  readonly server: ServerAddress
  readonly storage: SignInStorage
  /** Opens an address in the system's browser. */
  readonly openExternal: (url: string) => unknown
}

let client: ApiClient | null = null

/** Null before the host has built it. Nobody else builds one: two would end each other's sign-in. */
export const getApiClient = (): ApiClient | null => client

export function createApiClient({ server, storage, openExternal }: ApiClientOptions): ApiClient {
  const session = new Session(server, storage)
  const requests = Object.entries(methods).map(([name, describe]) => [
    name,
    async (...args: unknown[]) => {
      const request = (describe as (...args: unknown[]) => ServerRequest)(...args)
      const answer = await session.send(request)
      return request.read ? request.read(answer) : answer
    },
  ])
  client = {
    ...(Object.fromEntries(requests) as Methods),
    ...createSignIn(session, openExternal),
    get apiBase() {
      return server.base
    },
    isSignedIn: () => Boolean(session.tokens?.refresh_token),
    getRemember: () => session.remember,
    setRemember: (remember) => {
      session.remember = Boolean(remember)
    },
    getAccessToken: () => session.accessToken(),
    refresh: () => session.refresh(),
    async getGuestToken() {
      const pass = await session.send(open(post("/v1/auth/guest"))).catch(() => null)
      return isRecord(pass) && typeof pass.access_token === "string" ? pass.access_token : null
    },
  }
  return client
}

const signInMethods = [
  "login",
  "signup",
  "mfaVerify",
  "googleSignIn",
  "ssoSignIn",
  "logout",
  "deleteAccount",
] as const satisfies readonly (keyof SignInMethods)[]

/** The methods that the page may call by name. */
export const API_METHODS: ReadonlySet<string> = new Set([...signInMethods, ...pageMethodNames])
