import type { OrgMember, TeamRecord } from "../../common/records/teams.ts"
import { type Database, newId } from "../database.ts"
import { type Body, oneOf, text } from "../fields.ts"
import { type Call, created, type Reply, type Route } from "../http.ts"
import { toPerson, withdrawShares } from "../people.ts"
import { invalid, refuse } from "../refusals.ts"
import { openTeam, roleIn, teamById, teamRecord, teamsOf, teamTables } from "../teams.ts"
import { changePolicy } from "./teamSetup.ts"

export const tables = [teamTables]

export const routes: readonly Route[] = [
  ["GET", "/v1/orgs", ({ db, account }) => teamsOf(db, account)],
  ["POST", "/v1/orgs", createTeam],
  ["PATCH", "/v1/orgs/:team", updateTeam],
  ["DELETE", "/v1/orgs/:team", deleteTeam],
  ["GET", "/v1/orgs/:team/members", listMembers],
  ["PATCH", "/v1/orgs/:team/members/:member", setRole],
  ["DELETE", "/v1/orgs/:team/members/:member", removeMember],
  ["POST", "/v1/orgs/:team/transfer-owner", transferOwner],
  ["POST", "/v1/orgs/:team/leave", leaveTeam],
]

function createTeam({ db, account, body, now }: Call): Reply<TeamRecord> {
  const id = newId()
  db.insert("teams", { id, name: nameOf(body), setup: "{}" })
  db.insert("team_members", { team: id, account: account.id, role: "owner", joined_at: now })
  return created(teamRecord(db, account, teamById(db, id)))
}

function updateTeam(call: Call): TeamRecord {
  const { db, account, body } = call
  const team = openTeam(call, "admin")
  if (body.name !== undefined) db.update("teams", team.id, { name: nameOf(body) })
  changePolicy(db, team, body)
  return teamRecord(db, account, teamById(db, team.id))
}

function deleteTeam(call: Call): void {
  const { db } = call
  const team = openTeam(call, "owner")
  const members = memberIds(db, team.id)
  db.run("delete from teams where id = ?", team.id)
  withdrawShares(db, members, members)
}

const nameOf = (body: Body): string => text(body, "name", { max: 120 }).trim() || invalid("name", "missing")

// ---- members ----

interface Member {
  readonly id: string
  readonly email: string
  readonly role: OrgMember["role"]
}

const memberSql = "select id, email, role from team_members join accounts on id = account where team = ?"

const toMember = (member: Member): OrgMember => ({ ...toPerson(member), role: member.role, status: "active" })

function listMembers(call: Call): OrgMember[] {
  return call.db
    .all<Member>(`${memberSql} order by role = 'owner' desc, joined_at, email`, openTeam(call, "member").id)
    .map(toMember)
}

/** The member that the path names, who must not be the owner. */
function otherMember({ db, params }: Call): Member {
  const member =
    db.one<Member>(`${memberSql} and id = ?`, params.team!, params.member!) ?? refuse(404, "They are not in this team.")
  return member.role === "owner" ? refuse(403, "The owner stays until they hand the team to someone else.") : member
}

function setRole(call: Call): OrgMember {
  const { db, body } = call
  const team = openTeam(call, "admin")
  const member = { ...otherMember(call), role: oneOf(body, "role", ["admin", "member"]) }
  db.run("update team_members set role = ? where team = ? and account = ?", member.role, team.id, member.id)
  return toMember(member)
}

function removeMember(call: Call): void {
  dropMember(call.db, openTeam(call, "admin").id, otherMember(call).id)
}

function transferOwner(call: Call): unknown {
  const { db, account, body } = call
  const team = openTeam(call, "owner")
  const heir = text(body, "user_id")
  if (!roleIn(db, heir, team.id)) refuse(404, "They are not in this team.")
  db.run("update team_members set role = 'admin' where team = ? and account = ?", team.id, account.id)
  db.run("update team_members set role = 'owner' where team = ? and account = ?", team.id, heir)
  return teamRecord(db, account, team)
}

function leaveTeam(call: Call): void {
  const { db, account } = call
  const team = openTeam(call, "member")
  if (roleIn(db, account.id, team.id) === "owner") refuse(409, "Hand the team to someone else before you leave.")
  dropMember(db, team.id, account.id)
}

function dropMember(db: Database, team: string, member: string): void {
  db.run("delete from team_members where team = ? and account = ?", team, member)
  withdrawShares(db, [member], memberIds(db, team))
}

const memberIds = (db: Database, team: string): string[] => db.all<Member>(memberSql, team).map(({ id }) => id)
