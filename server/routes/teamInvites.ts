import { newId } from "../database.ts"
import { emailAddress, flag, oneOf, pastedCode } from "../fields.ts"
import { type Call, created, page, type Reply, type Route } from "../http.ts"
import { refuse } from "../refusals.ts"
import { openTeam, teamById, teamRecord } from "../teams.ts"

export const routes: readonly Route[] = [
  ["GET", "/v1/orgs/:team/invites", listInvites],
  ["POST", "/v1/orgs/:team/invites", invite],
  ["DELETE", "/v1/orgs/:team/invites/:invite", revokeInvite],
  ["GET", "/v1/orgs/:team/join-link", joinLink],
  ["POST", "/v1/orgs/:team/join-link", changeJoinLink],
  ["DELETE", "/v1/orgs/:team/join-link", disableJoinLink],
  ["POST", "/v1/orgs/join", joinTeam],
  [
    "GET",
    "/join/:code",
    () => page("Join a team", "Copy this page's address and paste it in Pelmora under Settings → Team."),
    "open",
  ],
]

const inviteLastsMs = 7 * 24 * 60 * 60_000

interface Invite {
  readonly id: string
  readonly team: string
  readonly code: string
  readonly email: string
  readonly role: string
  readonly expires_at: number
}

const toInvite = ({ id, email, role, expires_at }: Invite) => ({
  id,
  email,
  role,
  expires_at: new Date(expires_at).toISOString(),
})

function listInvites(call: Call): unknown[] {
  const sql = "select * from team_invites where team = ? and expires_at > ? order by email"
  return call.db.all<Invite>(sql, openTeam(call, "admin").id, call.now).map(toInvite)
}

function invite(call: Call): Reply {
  const { db, services, body, now } = call
  const invite: Invite = {
    id: newId(),
    team: openTeam(call, "admin").id,
    code: newId(),
    email: emailAddress(body, "email"),
    role: oneOf(body, "role", ["admin", "member"]),
    expires_at: now + inviteLastsMs,
  }
  db.insert("team_invites", { ...invite })
  return created({ ...toInvite(invite), invite_url: `${services.base}/join/${invite.code}` })
}

function revokeInvite(call: Call): void {
  call.db.run("delete from team_invites where team = ? and id = ?", openTeam(call, "admin").id, call.params.invite!)
}

function joinLink(call: Call): unknown {
  const { link_code: code, link_role: role } = openTeam(call, "admin")
  return { enabled: code !== null, code, url: code && `${call.services.base}/join/${code}`, role }
}

function changeJoinLink(call: Call): unknown {
  const { db, body } = call
  const team = openTeam(call, "admin")
  const code = (!flag(body, "rotate") && team.link_code) || newId()
  db.update("teams", team.id, { link_code: code, link_role: oneOf(body, "role", ["admin", "member"]) })
  return joinLink(call)
}

function disableJoinLink(call: Call): void {
  call.db.update("teams", openTeam(call, "admin").id, { link_code: null })
}

function joinTeam({ db, account, body, now }: Call): unknown {
  const code = pastedCode(body, "code")
  const team = db.one<{ id: string; role: string }>("select id, link_role as role from teams where link_code = ?", code)
  const invite = db.one<Invite>("select * from team_invites where code = ? and expires_at > ?", code, now)
  const opened = team ?? (invite && { id: invite.team, role: invite.role })
  if (!opened) return refuse(404, "That invite link is not valid any more.")
  const joined = db.run(
    "insert or ignore into team_members values (?, ?, ?, ?)",
    opened.id,
    account.id,
    opened.role,
    now,
  )
  if (joined && invite) db.run("delete from team_invites where id = ?", invite.id)
  return teamRecord(db, account, teamById(db, opened.id))
}
