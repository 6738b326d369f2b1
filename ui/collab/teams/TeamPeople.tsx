import { Crown, LogOut, UserMinus } from "lucide-react"
import { countOf } from "../../../common/countOf.ts"
import type { OrgInvite, OrgMember, TeamRole } from "../../../common/records/teams.ts"
import { callServer } from "../../account/callServer.ts"
import { dateText } from "../../kit/display/facts.ts"
import { Button, IconButton, LoadingState, TitledBlock } from "../../kit/index.ts"
import { useAppStore } from "../../state/store.ts"
import { PersonRow, personLabel } from "../PersonRow.tsx"
import { RoleBadge } from "./RoleBadge.tsx"
import { RoleField } from "./RoleField.tsx"
import { managesTeam, type TeamProps } from "./useTeam.ts"

export function TeamPeople({ org, teams }: TeamProps) {
  const { isBusy, ask, details } = teams
  const { members, invites = [] } = details
  const leave = () =>
    ask({
      title: `Leave ${org.name}?`,
      message:
        "You lose access to documents and chats people here shared with you, and you can no longer share with them. Anything you own stays yours. You can rejoin with an invite link.",
      confirmLabel: "Leave team",
      danger: true,
      action: async () => {
        await callServer("leaveOrg", org.id)
        await useAppStore.getState().loadOrgs()
      },
    })
  return (
    <TitledBlock
      title="People"
      desc={describe(members, invites)}
      action={
        org.role !== "owner" && (
          <Button variant="ghost" size="sm" disabled={isBusy} onClick={leave}>
            <LogOut className="i i14" /> Leave team
          </Button>
        )
      }
    >
      <ul className="people">
        {members?.map((member) => (
          <li key={member.user_id}>
            <TeamMemberRow member={member} org={org} teams={teams} />
          </li>
        ))}
        {invites.map((invite) => (
          <li key={invite.id}>
            <InviteRow invite={invite} org={org} teams={teams} />
          </li>
        ))}
      </ul>
      {!members && (details.problem ? <p className="faint">The people could not be loaded.</p> : <LoadingState />)}
      {members?.length === 0 && invites.length === 0 && <p className="faint">No members yet.</p>}
      {org.role === "owner" && (
        <p className="faint team-note">
          As the owner you can’t be removed and can’t leave while you hold the team. To step away, use the crown beside
          a teammate to hand ownership over — you’ll become an admin and can leave after that.
        </p>
      )}
    </TitledBlock>
  )
}

function describe(members: readonly OrgMember[] | undefined, invites: readonly OrgInvite[]): string {
  const sentence = "Everyone here can be picked when you share a document or a chat."
  if (!members) return sentence
  const count = countOf(members.length, "member")
  return `${sentence} ${count}${invites.length > 0 ? ` · ${invites.length} invited` : ""}.`
}

function TeamMemberRow({ member, org, teams }: TeamProps & { member: OrgMember }) {
  const { isBusy, ask, loadTeamDetails, runTeamAction } = teams
  const ownId = useAppStore((state) => state.account?.id)
  const { user_id, role, status } = member
  const name = personLabel(member)
  const isUser = user_id === ownId
  const canChange = managesTeam(org) && role !== "owner" && !isUser

  const setRole = (next: TeamRole) =>
    runTeamAction(
      async () => {
        await callServer("setOrgMemberRole", org.id, user_id, next)
        await loadTeamDetails()
      },
      `${name} is now ${next === "admin" ? "an admin" : "a member"}.`,
    )
  const handOver = () =>
    ask({
      title: `Make ${name} the owner of ${org.name}?`,
      message:
        "They get full control of the team. You become an admin: you keep managing members and invites, and you can then leave the team. Only they can hand ownership back.",
      confirmLabel: "Transfer ownership",
      danger: true,
      action: async () => {
        await callServer("transferOrgOwner", org.id, user_id)
        await useAppStore.getState().loadOrgs()
        await loadTeamDetails()
      },
    })
  const remove = () =>
    ask({
      title: `Remove ${name}?`,
      message:
        "They lose access to every document and chat shared with them through this team, and they stop appearing in your share picker. Documents they own are unaffected.",
      confirmLabel: "Remove",
      danger: true,
      action: async () => {
        await callServer("removeOrgMember", org.id, user_id)
        await loadTeamDetails()
        await useAppStore.getState().loadOrgs()
      },
    })

  return (
    <PersonRow person={member} mark={isUser ? "you" : status === "active" ? undefined : status}>
      {canChange ? (
        <RoleField
          align="right"
          ariaLabel={`Role of ${name}`}
          value={role}
          disabled={isBusy}
          onChange={(next) => void setRole(next)}
        />
      ) : (
        <RoleBadge role={role} />
      )}
      {org.role === "owner" && !isUser && status === "active" && (
        <IconButton title={`Make ${name} the owner`} disabled={isBusy} onClick={handOver}>
          <Crown className="i i14" />
        </IconButton>
      )}
      {canChange && (
        <IconButton title="Remove from team" danger disabled={isBusy} onClick={remove}>
          <UserMinus className="i i14" />
        </IconButton>
      )}
    </PersonRow>
  )
}

function InviteRow({ invite, org, teams }: TeamProps & { invite: OrgInvite }) {
  const { id, email, role, expires_at } = invite
  const revoke = () =>
    teams.runTeamAction(async () => {
      await callServer("revokeOrgInvite", org.id, id)
      await teams.loadTeamDetails()
    }, "Invite revoked.")
  return (
    <PersonRow person={{ user_id: id, name: "", email }} sub={`Invited · expires ${dateText(expires_at)}`}>
      <RoleBadge role={role} />
      <Button variant="subtle" size="sm" disabled={teams.isBusy} onClick={() => void revoke()}>
        Revoke
      </Button>
    </PersonRow>
  )
}
