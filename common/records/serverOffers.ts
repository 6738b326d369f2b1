import type { StandIns } from "./localServer.ts"

/** What the account's server can do beside keeping the account. The one on this computer can do little of it. */
export interface ServerOffers {
  /** Signing in with Google, and with an organisation. */
  readonly google: boolean
  readonly sso: boolean
  readonly mail: boolean
  readonly billing: boolean
  /** Other people and other devices reach it. */
  readonly otherComputers: boolean
  /** It goes on while the application is closed. */
  readonly alwaysOn: boolean
}

/** The same as the server sends it. One elsewhere may leave fields out. */
export interface ServerCapabilities {
  readonly google: boolean
  readonly sso: boolean
  readonly mail: boolean
  readonly billing: boolean
  readonly other_computers: boolean
  readonly always_on: boolean
  /** It can ask a model. */
  readonly models: boolean
  readonly stand_ins: StandIns | null
}
