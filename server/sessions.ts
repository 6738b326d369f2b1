import { createHash, randomBytes } from "node:crypto"
import type { TokenPair } from "../common/records/account.ts"
import { type Account, accountById } from "./accounts.ts"
import { type Database, newId } from "./database.ts"

const accessLastsMs = 60 * 60_000
const guestPassLastsMs = 60 * 60_000
/** Requests that were on their way while their token was replaced still get through. */
const replacedAccessLastsMs = 60_000

export type Caller =
  { readonly kind: "account"; readonly account: Account; readonly session: string } | { readonly kind: "guest" }

interface Place {
  readonly db: Database
  readonly now: () => number
}

export const sessionTables = `
  create table if not exists sessions (
    id text primary key,
    account text not null references accounts on delete cascade,
    refresh_hash text not null
  );
  create index if not exists sessions_by_account on sessions (account);
  create table if not exists access_tokens (
    hash text primary key,
    session text references sessions on delete cascade,
    expires_at integer not null
  );
  create index if not exists access_tokens_by_session on access_tokens (session)`

export const tokenHash = (token: string): string => createHash("sha256").update(token).digest("base64")

export function startSession(place: Place, account: Account): TokenPair {
  const session = newId()
  place.db.insert("sessions", { id: session, account: account.id, refresh_hash: "" })
  return renewTokens(place, session)
}

/** Null: not a token of a session, or one that was replaced. A replaced one means theft, so it ends the session. */
export function refreshSession(place: Place, refreshToken: string): TokenPair | null {
  const session = sessionOf(refreshToken)
  const stored = place.db.one<{ refresh_hash: string }>("select refresh_hash from sessions where id = ?", session)
  if (!stored) return null
  if (stored.refresh_hash === tokenHash(refreshToken)) return renewTokens(place, session)
  place.db.run("delete from sessions where id = ?", session)
  return null
}

export function endSession(db: Database, refreshToken: string): void {
  db.run("delete from sessions where id = ?", sessionOf(refreshToken))
}

export function startGuestPass(place: Place): { access_token: string; access_expires_at: string } {
  return addAccessToken(place, null, guestPassLastsMs)
}

export function callerOf({ db, now }: Place, accessToken: string): Caller | null {
  const token = db.one<{ session: string | null; expires_at: number }>(
    "select session, expires_at from access_tokens where hash = ?",
    tokenHash(accessToken),
  )
  if (!token || token.expires_at <= now()) return null
  if (token.session === null) return { kind: "guest" }
  const { account } = db.one<{ account: string }>("select account from sessions where id = ?", token.session)!
  return { kind: "account", account: accountById(db, account)!, session: token.session }
}

function renewTokens(place: Place, session: string): TokenPair {
  const { db, now } = place
  db.run("delete from access_tokens where expires_at <= ?", now())
  db.run(
    "update access_tokens set expires_at = min(expires_at, ?) where session = ?",
    now() + replacedAccessLastsMs,
    session,
  )
  const refresh_token = `${session}.${randomBytes(32).toString("base64url")}`
  db.update("sessions", session, { refresh_hash: tokenHash(refresh_token) })
  return { ...addAccessToken(place, session, accessLastsMs), refresh_token }
}

function addAccessToken({ db, now }: Place, session: string | null, lastsMs: number) {
  const access_token = randomBytes(32).toString("base64url")
  const expiresAt = now() + lastsMs
  db.insert("access_tokens", { hash: tokenHash(access_token), session, expires_at: expiresAt })
  return { access_token, access_expires_at: new Date(expiresAt).toISOString() }
}

const sessionOf = (refreshToken: string): string => refreshToken.split(".")[0]!
