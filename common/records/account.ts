import type { TeamSetupRecord } from "./teams.ts"

/** The answer of one call to the account's server. */
export type ApiResult<T = unknown> =
  { readonly ok: true; readonly data: T } | { readonly ok: false; readonly error: string; readonly status?: number }

/** The answer of a host operation that can fail: `error` is a sentence for the user. */
export type HostResult<T extends object = object> =
  ({ readonly ok: true } & T) | { readonly ok: false; readonly error: string }

export interface AutoConnectApp {
  readonly id: string
  readonly mode: "prompt" | "shared"
}

export interface OrgOnboarding {
  readonly welcomeTitle: string | null
  readonly welcomeMessage: string | null
  readonly autoConnectApps: readonly AutoConnectApp[]
}

export interface OrgBranding {
  readonly appName: string | null
  readonly logoUrl: string | null
  readonly accent: string | null
}

/** The policy of the team whose setup the account has switched on. */
export interface OrgConfig {
  readonly orgId: string
  readonly orgName: string
  readonly disabledTabs: readonly string[]
  readonly systemPromptAppend: string | null
  readonly onboarding: OrgOnboarding | null
  readonly codingModels: readonly string[]
  readonly modelAllowlist: readonly string[]
  readonly branding: OrgBranding | null
}

export interface AccountFeatures {
  readonly cliEngines: boolean
  readonly organizations: boolean
  readonly connectors: boolean
  readonly teams: boolean
  readonly humanizer: boolean
  readonly mfa: boolean
  readonly sso: boolean
}

export interface Account {
  readonly id: string
  readonly email: string
  readonly displayName: string | null
  readonly avatarUrl: string | null
  readonly emailVerified: boolean
  readonly isAdmin: boolean
  readonly features: AccountFeatures
  readonly orgConfig: OrgConfig | null
  readonly mfaEnabled: boolean
  readonly customInstructions: string
}

export interface AuthState {
  readonly status: "unknown" | "signedIn" | "signedOut"
  readonly error: string | null
  readonly busy: boolean
  /** Held while a two-step code is awaited. */
  readonly mfaToken?: string | null
}

export interface OrgPresentation {
  readonly branding: OrgBranding | null
  readonly onboarding: OrgOnboarding | null
  readonly sharedConnectorIds: readonly string[]
}

export interface Organization {
  readonly id: string
  readonly name: string
  readonly slug: string
  readonly role: "owner" | "admin" | "member"
  readonly suspended: boolean
  readonly memberCount: number | null
  readonly customizationActive: boolean
  readonly hasCustomization: boolean
}

// ---- as the server sends it ----

/** Kept whole by the host alone; the page never sees it. */
export interface TokenPair {
  readonly access_token: string
  readonly refresh_token: string
  readonly access_expires_at: string
  /** Our own name for the sign-in, once its tokens have been renewed. */
  readonly signInId?: string
}

export interface AccountRecord {
  readonly id: string
  readonly email: string
  readonly display_name: string | null
  readonly avatar_url: string | null
  readonly email_verified: boolean
  readonly is_admin: boolean
  readonly features: FeaturesRecord
  readonly org_config: TeamSetupRecord | null
  readonly mfa_enabled: boolean
  readonly custom_instructions: string
}

export interface FeaturesRecord {
  readonly cli_engines: boolean
  readonly organizations: boolean
  readonly connectors: boolean
  readonly teams: boolean
  readonly humanizer: boolean
  readonly mfa: boolean
  readonly sso: boolean
}

export interface MfaChallenge {
  readonly mfaRequired: true
  readonly mfaToken: string
}

export interface CollabPerson {
  readonly user_id: string
  readonly name: string
  readonly email: string
  readonly avatar_url?: string | null
}

export interface FriendsList {
  readonly friends: readonly (CollabPerson & { readonly since: string })[]
  readonly incoming: readonly { readonly id: string; readonly person: CollabPerson }[]
  readonly outgoing: readonly {
    readonly id: string
    readonly person: CollabPerson
    readonly pending_signup?: boolean
  }[]
}

export interface FriendRequestAnswer {
  /** False: nothing was sent, and `message` says why. */
  readonly sent: boolean
  readonly message: string
}

/** One operation of a chat sync round, and its answer. */
export interface ChatSyncOp {
  readonly id: string
  readonly title: string
  readonly payload: string
  readonly updated_at: number
  readonly deleted: boolean
}
/** As the page hands it to the host, which joins the parts before the server gets them. */
export interface PartedChatSyncOp extends Omit<ChatSyncOp, "payload"> {
  readonly payload: string | readonly string[]
}
export interface ChatSyncChange {
  readonly id: string
  readonly payload: string
  readonly updated_at: number
  readonly deleted: boolean
}
export interface ChatSyncAnswer {
  readonly results: readonly { readonly id: string; readonly status: "saved" | "deleted" | "stale" | "error" }[]
  readonly changes: readonly ChatSyncChange[]
  readonly change_seq: number
  readonly has_more: boolean
}
