import { accountByEmail, addAccount } from "../accounts.ts"
import { text } from "../fields.ts"
import { type Call, Reply, type Route } from "../http.ts"
import { refuse } from "../refusals.ts"
import { connectWaitingFriends } from "./friends.ts"
import { finishFirstStep } from "./twoStep.ts"

/**
 * Signing in through another service in the browser. There is none here, which the application learns at its callback;
 * in tests the service always knows the same person.
 */
export const routes: readonly Route[] = ["google", "sso"].flatMap((service): Route[] => [
  ["GET", `/v1/auth/${service}/start`, start, "open"],
  ["POST", `/v1/auth/${service}/exchange`, exchange, "open"],
])

function start({ services, query }: Call): Reply {
  const callback = query.get("redirect_uri") ?? ""
  // Anywhere else the code would reach a stranger.
  if (!/^http:\/\/127\.0\.0\.1:\d+\/callback$/.test(callback)) refuse(400, "That address can't be returned to.")
  const outcome: Record<string, string> = services.signInAs
    ? { code: services.signInCodes.issue(services.signInAs) }
    : { error: "this server does not offer it" }
  return new Reply(302, undefined, { location: `${callback}?${new URLSearchParams(outcome)}` })
}

function exchange({ services, db, body }: Call): unknown {
  const code = text(body, "code")
  const email = services.signInCodes.get(code) ?? refuse(400, "This sign-in took too long. Please try again.")
  services.signInCodes.drop(code)
  const known = accountByEmail(db, email)
  if (known) return finishFirstStep(services, known)
  const account = addAccount(db, email, null)
  connectWaitingFriends(db, account, services.now())
  return finishFirstStep(services, account)
}
