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
