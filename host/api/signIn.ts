import { isRecord } from "../../common/json.ts"
import type { MfaChallenge } from "../../common/records/account.ts"
import { acquireLoopbackCode } from "./googleAuth.ts"
import { account } from "./methods/account.ts"
import { fullQuery, open, post } from "./serverRequest.ts"
import { readTokens, type Session } from "./session.ts"

/** The account's record as the server sends it, or the second step that the account asks for. */
type SignedIn = Promise<unknown | MfaChallenge>

/** The methods that begin and end a sign-in. `keepSignedIn` left out leaves that choice as it was. */
export function createSignIn(session: Session, openExternal: (url: string) => unknown) {
  const choose = (keepSignedIn: boolean | undefined) => {
    if (typeof keepSignedIn === "boolean") session.remember = keepSignedIn
  }

  async function enter(path: string, body: object): SignedIn {
    const answer = await session.send(open(post(path, body)))
    if (isRecord(answer) && answer.mfa_required === true) {
      return { mfaRequired: true, mfaToken: String(answer.mfa_token) }
    }
    session.setTokens(readTokens(answer))
    return session.send(account.me())
  }

  async function askBrowser(flowName: string, path: string, values: Record<string, string>): Promise<string> {
    await session.serverReady()
    return acquireLoopbackCode({
      flowName,
      openExternal,
      buildStartUrl: (redirect_uri) => session.server.base + path + fullQuery({ ...values, redirect_uri }),
    })
  }

  async function login(email: string, password: string, keepSignedIn?: boolean): SignedIn {
    choose(keepSignedIn)
    return enter("/v1/auth/login", { email, password })
  }

  return {
    login,

    async signup(email: string, password: string, keepSignedIn?: boolean): SignedIn {
      choose(keepSignedIn)
      await session.send(open(post("/v1/auth/signup", { email, password })))
      return login(email, password, keepSignedIn)
    },

    async mfaVerify(mfaToken: string, code: string, keepSignedIn?: boolean): SignedIn {
      choose(keepSignedIn)
      return enter("/v1/auth/mfa/verify", { mfa_token: mfaToken, code })
    },

    async googleSignIn(keepSignedIn?: boolean): SignedIn {
      choose(keepSignedIn)
      const code = await askBrowser("Google sign-in", "/v1/auth/google/start", {})
      return enter("/v1/auth/google/exchange", { code })
    },

    async ssoSignIn(email: string, keepSignedIn?: boolean): SignedIn {
      choose(keepSignedIn)
      const code = await askBrowser("Single sign-on", "/v1/auth/sso/start", { email })
      return enter("/v1/auth/sso/exchange", { code })
    },

    async logout(): Promise<void> {
      const refresh_token = session.tokens?.refresh_token
      // Forgotten first, so that nothing that still runs can be done in the account's name.
      session.setTokens(null)
      if (refresh_token) await session.send(open(post("/v1/auth/logout", { refresh_token }))).catch(() => {})
    },

    async deleteAccount(password: string): Promise<void> {
      await session.send(post("/v1/me/delete", { password }))
      session.setTokens(null)
    },
  }
}
