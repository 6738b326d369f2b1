import type { CollabPerson } from "../../../common/records/account.ts"
import { callServer } from "../../account/callServer.ts"

/** What somebody can be made; a team's one owner hands it on. */
export type TeamRole = "admin" | "member"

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

export const listMembers = (teamId: string) => callServer<readonly OrgMember[]>("orgMembers", teamId)
export const listInvites = (teamId: string) => callServer<readonly OrgInvite[]>("orgInvites", teamId)
export const getJoinLink = (teamId: string) => callServer<OrgJoinLink>("orgJoinLink", teamId)
