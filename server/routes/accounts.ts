import type { AccountRecord } from "../../common/records/account.ts"
import type { ServerCapabilities } from "../../common/records/serverOffers.ts"
import {
  type Account,
  accountByEmail,
  accountTables,
  addAccount,
  changeProfile,
  hashPassword,
  isPassword,
} from "../accounts.ts"
import { emailAddress, text } from "../fields.ts"
import { type Call, created, page, Reply, type Route } from "../http.ts"
import { notSignedIn, refuse } from "../refusals.ts"
import { lostAccounts } from "../salvage.ts"
import type { Services } from "../services.ts"
import { endSession, refreshSession, sessionTables, startGuestPass } from "../sessions.ts"
import { handOverTeams } from "../teams.ts"
import { connectWaitingFriends } from "./friends.ts"
import { setupOf } from "./teamSetup.ts"
import { finishFirstStep } from "./twoStep.ts"

export const tables = [accountTables, sessionTables]

export const routes: readonly Route[] = [
  ["POST", "/v1/auth/signup", signUp, "entrance"],
  ["POST", "/v1/auth/login", logIn, "entrance"],
  ["POST", "/v1/auth/refresh", refresh, "entrance"],
  ["POST", "/v1/auth/logout", logOut, "open"],
  ["POST", "/v1/auth/guest", ({ services }) => startGuestPass(services), "entrance"],
  // There is no mail here, and every account counts as verified.
  ["POST", "/v1/auth/resend-verification", () => undefined, "open"],
  ["GET", "/v1/me", ({ services, account }) => userRecord(services, account)],
  ["PUT", "/v1/me/instructions", setInstructions],
  ["POST", "/v1/me/delete", deleteAccount],
  ["GET", "/v1/capabilities", capabilities, "open"],
  // Whatever the events hold, nothing is kept of them.
  ["POST", "/v1/telemetry/app", () => undefined],
  ["GET", "/reset-password", resetPassword, "open"],
  ["GET", "/terms", terms, "open"],
  ["GET", "/privacy", privacy, "open"],
]

async function signUp({ db, body, now }: Call): Promise<Reply> {
  const email = emailAddress(body, "email")
  const password = await hashPassword(text(body, "password", { min: 8, max: 1_000 }))
  return db.transaction(() => {
    if (accountByEmail(db, email)) refuse(409, "An account with that email already exists. Sign in instead.")
    const account = addAccount(db, email, password)
    connectWaitingFriends(db, account, now)
    return created({ id: account.id, email })
  })
}

async function logIn({ services, db, body }: Call): Promise<unknown> {
  const account = accountByEmail(db, text(body, "email").trim().toLowerCase())
  if (!account && lostAccounts(db)) {
    refuse(
      400,
      "This account was lost, because a file on this computer was damaged. Create it again: your chats are still here.",
    )
  }
  if (!account || !(await isPassword(text(body, "password"), account))) {
    refuse(400, "That email and password do not match.")
  }
  return db.transaction(() => finishFirstStep(services, account))
}

function refresh({ services, body }: Call): unknown {
  // Answered, not thrown: what ended a session has to stay written.
  return refreshSession(services, text(body, "refresh_token")) ?? new Reply(401, { detail: notSignedIn })
}

function logOut({ db, body }: Call): void {
  endSession(db, text(body, "refresh_token"))
}

function userRecord(services: Services, account: Account): AccountRecord {
  return {
    id: account.id,
    email: account.email,
    display_name: null,
    avatar_url: null,
    email_verified: true,
    is_admin: false,
    features: {
      cli_engines: true,
      organizations: true,
      teams: true,
      mfa: true,
      connectors: services.testApps.length > 0,
      humanizer: services.models.available,
      sso: services.signInAs !== null,
    },
    org_config: setupOf(services.db, account),
    mfa_enabled: account.profile.twoStep?.enabled ?? false,
    custom_instructions: account.profile.instructions,
  }
}

function setInstructions({ services, db, account, body }: Call): AccountRecord {
  const instructions = text(body, "instructions", { max: 8_000 })
  return userRecord(services, changeProfile(db, account, { instructions }))
}

async function deleteAccount({ db, account, body }: Call): Promise<void> {
  if (!(await isPassword(text(body, "password"), account))) refuse(400, "That password is not right.")
  db.transaction(() => {
    handOverTeams(db, account.id)
    db.run("delete from accounts where id = ?", account.id)
  })
}

async function capabilities({ services }: Call): Promise<ServerCapabilities> {
  const { models, signInAs } = services
  const hasBrowserSignIn = signInAs !== null
  return {
    google: hasBrowserSignIn,
    sso: hasBrowserSignIn,
    mail: false,
    billing: false,
    other_computers: false,
    always_on: false,
    models: models.available,
    stand_ins: await models.standIns(),
  }
}

function resetPassword(): Reply {
  return page(
    "Forgot your password?",
    "Your account lives on this computer and has no mailbox, so its password can't be sent to you or reset. Make a new account in Pelmora with another email address: any will do, since nothing is sent to it. Your chats and files on this computer stay. Cloud documents, the Company Brain and teams of the old account don't come along.",
  )
}

function terms(): Reply {
  return page(
    "Terms of Service",
    "Your account is kept by a program on this computer, not by a company, so there is no service to agree on. The models and apps that you connect have terms of their own, which hold for what you do with them.",
  )
}

function privacy(): Reply {
  return page(
    "Privacy Policy",
    "Your account, chats, files and notes stay on this computer. What a model needs to answer you, such as your messages and the files that it reads for them, goes to the provider whose key you saved. What you do with a connected app goes to that app. Every start asks openrouter.ai for its public list of models, and with a saved key also GitHub for a list of prices; nothing of yours is sent with either.",
  )
}
