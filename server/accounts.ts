import { randomBytes, scrypt, timingSafeEqual } from "node:crypto"
import { promisify } from "node:util"
import { type Database, newId } from "./database.ts"

/** What an account knows about itself, beside the id and address by which it is found. */
export interface Profile {
  /** Null: made by a sign-in in the browser. */
  readonly password: string | null
  readonly instructions: string
  /** The team whose setup the account has switched on. */
  readonly setupTeam: string | null
  readonly twoStep: TwoStep | null
}

interface TwoStep {
  /** Encrypted with this server's key. */
  readonly secret: string
  readonly enabled: boolean
  /** The time step of the last code that was taken: each is good once. */
  readonly lastStep: number
  /** As hashes. */
  readonly recoveryCodes: readonly string[]
}

export interface Account {
  readonly id: string
  readonly email: string
  readonly profile: Profile
}

export const accountTables = `
  create table if not exists accounts (
    id text primary key,
    email text not null unique,
    profile text not null
  )`

interface AccountRow {
  readonly id: string
  readonly email: string
  readonly profile: string
}

export function accountById(db: Database, id: string): Account | null {
  return fromRow(db.one<AccountRow>("select * from accounts where id = ?", id))
}

export function accountByEmail(db: Database, email: string): Account | null {
  return fromRow(db.one<AccountRow>("select * from accounts where email = ?", email))
}

export function addAccount(db: Database, email: string, password: string | null): Account {
  const profile: Profile = { password, instructions: "", setupTeam: null, twoStep: null }
  const account = { id: newId(), email, profile }
  db.insert("accounts", { id: account.id, email, profile: JSON.stringify(profile) })
  return account
}

export function changeProfile(db: Database, account: Account, change: Partial<Profile>): Account {
  const profile = { ...account.profile, ...change }
  db.update("accounts", account.id, { profile: JSON.stringify(profile) })
  return { ...account, profile }
}

const fromRow = (row: AccountRow | undefined): Account | null =>
  row ? { ...row, profile: JSON.parse(row.profile) as Profile } : null

const derive = promisify(scrypt) as (password: string, salt: Buffer, length: number) => Promise<Buffer>

export async function hashPassword(password: string): Promise<string> {
  const salt = randomBytes(16)
  return `${salt.toString("base64")}.${(await derive(password, salt, 32)).toString("base64")}`
}

export async function isPassword(password: string, account: Account): Promise<boolean> {
  const [salt, hash] = (account.profile.password ?? "").split(".")
  if (!salt || !hash) return false
  return timingSafeEqual(await derive(password, Buffer.from(salt, "base64"), 32), Buffer.from(hash, "base64"))
}
