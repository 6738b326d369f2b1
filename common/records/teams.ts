import type { CollabPerson } from "./account.ts"

/** What somebody can be made; a team's one owner hands it on. */
export type TeamRole = "admin" | "member"

/** A team as one of its members sees it. */
export interface TeamRecord {
  readonly id: string
  readonly name: string
  readonly slug: string
  readonly role: TeamRole | "owner"
  readonly suspended: boolean
  readonly member_count: number
  /** The caller has switched the team's setup on. */
  readonly customization_active: boolean
  readonly has_customization: boolean
}

/** How a team looks to its members. */
export interface TeamBrandingRecord {
  readonly app_name: string | null
  readonly logo_url: string | null
  readonly accent: string | null
}

/** What somebody new to the team is shown. */
export interface TeamWelcomeRecord {
  readonly welcome_title: string | null
  readonly welcome_message: string | null
  readonly auto_connect_apps: readonly unknown[]
}

/** What a team's own settings edit of its setup. */
export interface TeamPresentationRecord {
  readonly branding: TeamBrandingRecord | null
  readonly onboarding: TeamWelcomeRecord | null
  readonly shared_connector_ids: readonly string[]
}

/** The setup of the team that an account has switched on. */
export interface TeamSetupRecord {
  readonly org_id: string
  readonly org_name: string
  readonly disabled_tabs: readonly string[]
  readonly system_prompt_append: string | null
  readonly coding_models: readonly string[]
  readonly model_allowlist: readonly string[]
  readonly onboarding: TeamWelcomeRecord | null
  readonly branding: TeamBrandingRecord | null
}

export interface OrgMember extends CollabPerson {
  readonly role: TeamRole | "owner"
  /** "active", or the server's word for anything else. */
  readonly status: string
}

export interface OrgInvite {
  readonly id: string
  readonly email: string
  readonly role: TeamRole
  readonly expires_at: string
}

export interface OrgJoinLink {
  readonly enabled: boolean
  readonly code: string | null
  readonly url: string | null
  readonly role: TeamRole
}

/** Whoever opens the address joins; it is told only once. */
export interface NewOrgInvite extends OrgInvite {
  readonly invite_url: string
}
