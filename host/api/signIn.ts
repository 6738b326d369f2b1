import { isRecord } from "../../common/json.ts"
import { account } from "../../common/serverApi/account.ts"
import type { SignInMethods } from "../../common/serverApi/index.ts"
import { fullQuery, open, post } from "../../common/serverApi/request.ts"
import { acquireLoopbackCode } from "./googleAuth.ts"
import { readTokens, type Session } from "./session.ts"

/** The methods that begin and end a sign-in. */
export function createSignIn(session: Session, openExternal: (url: string) => unknown): SignInMethods {
  const choose = (keepSignedIn: boolean | undefined) => {
    if (typeof keepSignedIn === "boolean") session.remember = keepSignedIn
  }

  async function enter(path: string, body: object): Promise<unknown> {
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

  const login: SignInMethods["login"] = async (email, password, keepSignedIn) => {
    choose(keepSignedIn)
    return enter("/v1/auth/login", { email, password })
  }

  return {
    login,

    async signup(email, password, keepSignedIn) {
      choose(keepSignedIn)
      await session.send(open(post("/v1/auth/signup", { email, password })))
      return login(email, password, keepSignedIn)
    },

    async mfaVerify(mfaToken, code, keepSignedIn) {
      choose(keepSignedIn)
      return enter("/v1/auth/mfa/verify", { mfa_token: mfaToken, code })
    },

    async googleSignIn(keepSignedIn) {
      choose(keepSignedIn)
      const code = await askBrowser("Google sign-in", "/v1/auth/google/start", {})
      return enter("/v1/auth/google/exchange", { code })
    },

    async ssoSignIn(email, keepSignedIn) {
      choose(keepSignedIn)
      const code = await askBrowser("Single sign-on", "/v1/auth/sso/start", { email })
      return enter("/v1/auth/sso/exchange", { code })
    },

    async logout() {
      const refresh_token = session.tokens?.refresh_token
      // Forgotten first, so that nothing that still runs can be done in the account's name.
      session.setTokens(null)
      if (refresh_token) await session.send(open(post("/v1/auth/logout", { refresh_token }))).catch(() => {})
    },

    async deleteAccount(password) {
      await session.send(post("/v1/me/delete", { password }))
      session.setTokens(null)
    },
  }
}
