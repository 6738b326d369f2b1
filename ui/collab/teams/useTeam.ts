import { useCallback, useEffect, useRef, useState } from "react"
import { messageOf } from "../../../common/failure.ts"
import type { Organization, OrgPresentation } from "../../../common/records/account.ts"
import type { OrgInvite, OrgJoinLink, OrgMember } from "../../../common/records/teams.ts"
import { callServer } from "../../account/callServer.ts"
import type { ConfirmDialogProps } from "../../kit/index.ts"
import { useAppStore } from "../../state/store.ts"

export interface Status {
  readonly kind: "ok" | "bad"
  readonly text: string
}

type Question = Pick<ConfirmDialogProps, "title" | "message" | "confirmLabel" | "danger"> & {
  readonly action: () => Promise<unknown>
}

/** What is known of the chosen team so far. Invites, link and setup are only there for those who manage it. */
interface TeamDetails {
  readonly members?: readonly OrgMember[]
  readonly invites?: readonly OrgInvite[]
  readonly link?: OrgJoinLink
  /** `load` is another number each time that it was loaded. */
  readonly setup?: { readonly presentation: OrgPresentation; readonly load: number } | undefined
  /** The last load has failed before its end. */
  readonly problem?: boolean
}

/** The team that the settings show, and the one change of it that runs at a time. */
export function useTeams() {
  const orgs = useAppStore((state) => state.orgs)
  const [chosenId, choose] = useState<string | null>(null)
  const org = orgs.find(({ id }) => id === chosenId) ?? orgs[0] ?? null
  const [isBusy, setIsBusy] = useState(false)
  const [status, setStatus] = useState<Status | null>(null)
  const [question, ask] = useState<Question | null>(null)
  const { details, loadTeamDetails } = useDetails(org, setStatus)

  /** Does it, and says what came of it. */
  async function runTeamAction(action: () => Promise<unknown>, done?: string): Promise<void> {
    setIsBusy(true)
    setStatus(null)
    try {
      await action()
      if (done) setStatus({ kind: "ok", text: done })
    } catch (error) {
      setStatus({ kind: "bad", text: messageOf(error) })
      // The user's role may be another one now.
      void useAppStore.getState().loadOrgs()
    }
    setIsBusy(false)
  }
  return { orgs, org, choose, isBusy, status, setStatus, question, ask, details, loadTeamDetails, runTeamAction }
}

export type Teams = ReturnType<typeof useTeams>
/** What the blocks of one team get. */
export type TeamProps = { readonly org: Organization; readonly teams: Teams }

export const managesTeam = ({ role }: Pick<Organization, "role">): boolean => role !== "member"

const NOTHING: TeamDetails = {}

function useDetails(org: Organization | null, setStatus: (status: Status) => void) {
  const [state, setState] = useState<{ readonly teamId?: string; readonly details: TeamDetails }>({ details: NOTHING })
  const latest = useRef(0)
  const teamId = org?.id
  const manages = org !== null && managesTeam(org)

  const loadTeamDetails = useCallback(async () => {
    if (!teamId) return
    const turn = ++latest.current
    const show = (facts: TeamDetails) => {
      if (turn !== latest.current) return
      setState((before) => ({ teamId, details: { ...(before.teamId === teamId && before.details), ...facts } }))
    }
    try {
      show({ members: await callServer("orgMembers", teamId), problem: false })
      // Whoever asks may have loaded the teams just before, and with them another role.
      const team = useAppStore.getState().orgs.find(({ id }) => id === teamId)
      if (!team || !managesTeam(team)) return show({ invites: [], setup: undefined })
      const [invites, link] = await Promise.all([callServer("orgInvites", teamId), callServer("orgJoinLink", teamId)])
      show({ invites, link })
      show({ setup: { presentation: await useAppStore.getState().loadOrgPresentation(teamId), load: turn } })
    } catch (error) {
      show({ problem: true })
      throw error
    }
  }, [teamId])

  // biome-ignore lint/correctness/useExhaustiveDependencies: only another team or role is loaded anew
  useEffect(() => {
    loadTeamDetails().catch((error) => setStatus({ kind: "bad", text: messageOf(error) }))
  }, [loadTeamDetails, manages])
  return { details: state.teamId === teamId ? state.details : NOTHING, loadTeamDetails }
}
