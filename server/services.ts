import type { Database } from "./database.ts"
import type { Models } from "./models.ts"
import type { OpenApplications } from "./openApplications.ts"
import type { Presence } from "./presence.ts"
import type { TestApp } from "./routes/connectors.ts"
import type { Runner } from "./runner.ts"
import type { Vouchers } from "./vouchers.ts"

/** What the routes share while the server runs. */
export interface Services {
  readonly db: Database
  readonly now: () => number
  /** This server's own address. */
  readonly base: string
  readonly version: string
  /** Known to this server and, through `server.json`, to programs of the same user. */
  readonly key: string
  /** Other users of the computer get no token, and so neither an account nor the use of the model key. */
  readonly isPrivate: boolean
  readonly models: Models
  /** Null: the server runs until it is told to end. */
  readonly applications: OpenApplications | null
  readonly presence: Presence
  readonly runner: Runner
  /** First steps of sign-ins whose accounts ask for a code. */
  readonly challenges: Vouchers<{ readonly account: string; wrongCodes: number }>
  /** What the browser brings back after a sign-in there: each stands for an address. */
  readonly signInCodes: Vouchers<string>
  /** Accounts of apps that the browser is about to link. */
  readonly appLinks: Vouchers<{ readonly account: string; readonly app: string; readonly label: string | null }>
  /** Tests only. */
  readonly testApps: readonly TestApp[]
  /** Tests only: the address that a sign-in in the browser gives. */
  readonly signInAs: string | null
  stop(): void
}
