import { listOf } from "../../../common/json.ts"
import type { Organization, OrgPresentation } from "../../../common/records/account.ts"
import { mapOrgPresentation, normalizeOrg } from "../../account/profile.ts"
import { getBridge } from "../../bridge.ts"
import { orgDisabledTabs } from "../../models/orgPolicy.ts"
import { onTeamRefused, setRequestOrgId } from "../../models/requestOrg.ts"
import { answered } from "../quietly.ts"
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
  /** The team for which model and transcription requests are made. */
  setRequestOrg: (orgId: string | null) => void
}

export const teamActions: Slice<TeamActions> = (set, get) => {
  /** What was asked of the server, or the sentence that says why not. */
  const ask = async (absent: string, failure: string, method: string, ...args: readonly unknown[]) => {
    const { api } = getBridge() ?? {}
    if (!api) throw new Error(absent)
    const answer = await api(method, ...args)
    if (!answer.ok) throw new Error(answer.error || failure)
    return answer.data
  }

  onTeamRefused(() => void get().loadOrgs())

  return {
    async loadOrgs() {
      const { api } = getBridge() ?? {}
      if (!api || !get().account) {
        setRequestOrgId(null)
        set({ orgs: [], orgsLoaded: true })
        return
      }
      const answer = await answered(api("listOrgs"))
      // A failure says nothing about the teams, nor about those that the settings name.
      if (!answer?.ok) return set({ orgsLoaded: true, orgsProblem: answer?.error || "Request failed." })
      const orgs = listOf(answer.data).map(normalizeOrg)
      const known = get().orgs
      set({ orgs, orgsLoaded: true, orgsProblem: "" })
      const { brainOrgId, requestOrgId } = get().settings
      const gone = {
        ...(brainOrgId && !isActiveOrg(orgs, brainOrgId) ? { brainOrgId: null } : {}),
        ...(requestOrgId && !isActiveOrg(orgs, requestOrgId) ? { requestOrgId: null } : {}),
      }
      if (Object.keys(gone).length > 0) get().patchSettings(gone)
      if ("requestOrgId" in gone) {
        const name = known.find(({ id }) => id === requestOrgId)?.name
        const team = name ? `The team “${name}”` : "Your team"
        const text = `${team} no longer takes your model requests. They are made for your own account now.`
        get().pushToast({ kind: "warn", text })
      }
      setRequestOrgId(get().settings.requestOrgId)
    },

    async joinOrg(code) {
      const absent = "Not running in the desktop app."
      const org = normalizeOrg(await ask(absent, "Could not join with that invite link.", "joinOrg", code))
      await get().refreshAccount()
      await get().loadOrgs()
      return org
    },

    async setOrgCustomization(orgId) {
      const failure = "Could not change the active team."
      const list = await ask("Not signed in.", failure, "setOrgCustomization", orgId)
      const orgs = Array.isArray(list) ? list.map(normalizeOrg) : []
      set({ orgs, orgsLoaded: true })
      await get().refreshAccount()
      set(({ nav, account }) => (orgDisabledTabs(account).has(nav) ? { nav: "sessions" } : {}))
      return orgs.find(({ customizationActive }) => customizationActive) ?? null
    },

    async loadOrgPresentation(orgId) {
      return mapOrgPresentation(
        await ask("Not signed in.", "Could not load the team settings.", "orgPresentation", orgId),
      )
    },

    async saveOrgPresentation(orgId, { branding, onboarding }) {
      const body = {
        branding: branding ? { accent: branding.accent } : null,
        onboarding: onboarding
          ? {
              welcome_title: onboarding.welcomeTitle,
              welcome_message: onboarding.welcomeMessage,
              auto_connect_apps: onboarding.autoConnectApps,
            }
          : null,
      }
      const failure = "Could not save the team settings."
      const saved = await ask("Not signed in.", failure, "setOrgPresentation", orgId, body)
      await get().refreshAccount()
      return mapOrgPresentation(saved)
    },

    setBrainOrg: (orgId) => get().patchSettings({ brainOrgId: orgId && isActiveOrg(get().orgs, orgId) ? orgId : null }),

    setRequestOrg(orgId) {
      const requestOrgId = orgId && isActiveOrg(get().orgs, orgId) ? orgId : null
      setRequestOrgId(requestOrgId)
      get().patchSettings({ requestOrgId })
    },
  }
}

function isActiveOrg(orgs: readonly Organization[], orgId: string): boolean {
  return orgs.some(({ id, suspended }) => id === orgId && !suspended)
}
