import type {
  NewOrgInvite,
  OrgInvite,
  OrgJoinLink,
  OrgMember,
  TeamPresentationRecord,
  TeamRecord,
} from "../records/teams.ts"
import { get, patch, path, post, put, remove } from "./request.ts"

export const organizations = {
  listOrgs: () => get<readonly TeamRecord[]>("/v1/orgs"),
  createOrg: (name: string) => post<TeamRecord>("/v1/orgs", { name }),
  getOrg: (id: string) => get<TeamRecord>(path`/v1/orgs/${id}`),
  updateOrg: (id: string, change?: object) => patch<TeamRecord>(path`/v1/orgs/${id}`, change ?? {}),
  deleteOrg: (id: string) => remove(path`/v1/orgs/${id}`),
  orgMembers: (id: string) => get<readonly OrgMember[]>(path`/v1/orgs/${id}/members`),
  setOrgMemberRole: (id: string, userId: string, role: string) =>
    patch(path`/v1/orgs/${id}/members/${userId}`, { role }),
  removeOrgMember: (id: string, userId: string) => remove(path`/v1/orgs/${id}/members/${userId}`),
  transferOrgOwner: (id: string, userId: string) => post(path`/v1/orgs/${id}/transfer-owner`, { user_id: userId }),
  leaveOrg: (id: string) => post(path`/v1/orgs/${id}/leave`),
  inviteOrgMember: (id: string, email: string, role: string) =>
    post<NewOrgInvite>(path`/v1/orgs/${id}/invites`, { email, role }),
  orgInvites: (id: string) => get<readonly OrgInvite[]>(path`/v1/orgs/${id}/invites`),
  revokeOrgInvite: (id: string, inviteId: string) => remove(path`/v1/orgs/${id}/invites/${inviteId}`),
  acceptOrgInvite: (token: string) => post("/v1/orgs/invites/accept", { token }),
  orgJoinLink: (id: string) => get<OrgJoinLink>(path`/v1/orgs/${id}/join-link`),
  createOrgJoinLink: (id: string, role?: string, rotate?: boolean) =>
    post<OrgJoinLink>(path`/v1/orgs/${id}/join-link`, { role: role || "member", rotate: Boolean(rotate) }),
  disableOrgJoinLink: (id: string) => remove(path`/v1/orgs/${id}/join-link`),
  joinOrg: (code: string) => post<TeamRecord>("/v1/orgs/join", { code }),
  setOrgCustomization: (orgId?: string | null) =>
    put<readonly TeamRecord[]>("/v1/orgs/customization", { org_id: orgId ?? null }),
  orgPresentation: (id: string) => get<TeamPresentationRecord>(path`/v1/orgs/${id}/presentation`),
  setOrgPresentation: (id: string, body?: object) =>
    put<TeamPresentationRecord>(path`/v1/orgs/${id}/presentation`, body ?? {}),
}
