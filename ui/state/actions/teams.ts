import type { Organization, OrgPresentation } from "../../../common/records/account.ts"
import type { Slice } from "../slice.ts"

/** The teams of the account. What changes one fails with a sentence for the user. */
export interface TeamActions {
  loadOrgs: () => Promise<void>
  joinOrg: (code: string) => Promise<Organization>
  /** Null applies no team's setup. Answers the team whose setup now applies. */
  setOrgCustomization: (orgId: string | null) => Promise<Organization | null>
  loadOrgPresentation: (orgId: string) => Promise<OrgPresentation>
  saveOrgPresentation: (
    orgId: string,
    presentation: Pick<OrgPresentation, "branding" | "onboarding">,
  ) => Promise<OrgPresentation>
  setBrainOrg: (orgId: string | null) => void
}

export const teamActions: Slice<TeamActions> = () => ({}) as TeamActions
