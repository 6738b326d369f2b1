import { isRecord, type JsonRecord } from "../../common/json.ts"
import { type Account, changeProfile } from "../accounts.ts"
import { type Database, newId } from "../database.ts"
import { type Body, emailAddress, flag, list, oneOf, optionalRecord, optionalText, text, textList } from "../fields.ts"
import { type Call, created, page, type Reply, type Route } from "../http.ts"
import { toPerson, withdrawShares } from "../people.ts"
import { invalid, refuse } from "../refusals.ts"
import { isActiveMember, roleIn, teamTables } from "../teams.ts"

export const tables = [teamTables]

export const routes: readonly Route[] = [
  ["GET", "/v1/orgs", listTeams],
  ["POST", "/v1/orgs", createTeam],
  ["PATCH", "/v1/orgs/:team", updateTeam],
  ["DELETE", "/v1/orgs/:team", deleteTeam],
  ["GET", "/v1/orgs/:team/members", listMembers],
  ["PATCH", "/v1/orgs/:team/members/:member", setRole],
  ["DELETE", "/v1/orgs/:team/members/:member", removeMember],
  ["POST", "/v1/orgs/:team/transfer-owner", transferOwner],
  ["POST", "/v1/orgs/:team/leave", leaveTeam],
  ["GET", "/v1/orgs/:team/invites", listInvites],
  ["POST", "/v1/orgs/:team/invites", invite],
  ["DELETE", "/v1/orgs/:team/invites/:invite", revokeInvite],
  ["GET", "/v1/orgs/:team/join-link", joinLink],
  ["POST", "/v1/orgs/:team/join-link", changeJoinLink],
  ["DELETE", "/v1/orgs/:team/join-link", disableJoinLink],
  ["POST", "/v1/orgs/join", joinTeam],
  ["PUT", "/v1/orgs/customization", chooseSetup],
  ["GET", "/v1/orgs/:team/presentation", presentation],
  ["PUT", "/v1/orgs/:team/presentation", setPresentation],
  [
    "GET",
    "/join/:code",
    () => page("Join a team", "Copy this page's address and paste it in Pelmora under Settings → Team."),
    "open",
  ],
]

const inviteLastsMs = 7 * 24 * 60 * 60_000

/** What a team sets for the members who have its setup switched on. */
interface Setup {
  readonly branding?: {
    readonly app_name: string | null
    readonly logo_url: string | null
    readonly accent: string | null
  }
  readonly onboarding?: JsonRecord
  readonly system_prompt_append?: string
  readonly disabled_tabs?: readonly string[]
  readonly coding_models?: readonly string[]
  readonly model_allowlist?: readonly string[]
}

interface TeamRow {
  readonly id: string
  readonly name: string
  readonly suspended: number
  readonly setup: string
  readonly link_code: string | null
  readonly link_role: string
}

// ---- teams ----

function listTeams({ db, account }: Call): unknown[] {
  return db
    .all<TeamRow>(
      "select teams.* from teams join team_members on team = id where account = ? order by name",
      account.id,
    )
    .map((team) => toRecord(db, account, team))
}

function toRecord(db: Database, account: Account, team: TeamRow): unknown {
  const members = db.one<{ count: number }>("select count(*) as count from team_members where team = ?", team.id)
  return {
    id: team.id,
    name: team.name,
    slug: team.name
      .toLowerCase()
      .replace(/[^\p{L}\p{N}]+/gu, "-")
      .replace(/^-|-$/g, ""),
    role: roleIn(db, account.id, team.id),
    suspended: team.suspended === 1,
    member_count: members!.count,
    customization_active: account.profile.setupTeam === team.id,
    has_customization: Object.keys(JSON.parse(team.setup)).length > 0,
  }
}

function createTeam({ db, account, body, now }: Call): Reply {
  const id = newId()
  db.insert("teams", { id, name: nameOf(body), setup: "{}" })
  db.insert("team_members", { team: id, account: account.id, role: "owner", joined_at: now })
  return created(toRecord(db, account, teamById(db, id)))
}

function updateTeam(call: Call): unknown {
  const { db, account, body } = call
  const team = managed(call)
  if (body.name !== undefined) db.update("teams", team.id, { name: nameOf(body) })
  changeSetup(db, team, readPolicy(body))
  return toRecord(db, account, teamById(db, team.id))
}

function readPolicy(body: Body): Partial<Setup> {
  const lists = (["disabled_tabs", "coding_models", "model_allowlist"] as const).filter((field) => field in body)
  return {
    ...Object.fromEntries(lists.map((field) => [field, textList(body, field)])),
    ...("system_prompt_append" in body && { system_prompt_append: optionalText(body, "system_prompt_append") ?? "" }),
  }
}

function deleteTeam(call: Call): void {
  const { db } = call
  const team = owned(call)
  const members = memberIds(db, team.id)
  db.run("delete from teams where id = ?", team.id)
  withdrawShares(db, members, members)
}

const nameOf = (body: Body): string => text(body, "name", { max: 120 }).trim() || invalid("name", "missing")

// ---- members ----

interface Member {
  readonly id: string
  readonly email: string
  readonly role: string
}

const memberSql = "select id, email, role from team_members join accounts on id = account where team = ?"

const toMember = (member: Member) => ({ ...toPerson(member), role: member.role, status: "active" })

function listMembers(call: Call): unknown[] {
  return call.db.all<Member>(`${memberSql} order by role = 'owner' desc, joined_at, email`, own(call).id).map(toMember)
}

/** The member that the path names, who must not be the owner. */
function otherMember({ db, params }: Call): Member {
  const member =
    db.one<Member>(`${memberSql} and id = ?`, params.team!, params.member!) ?? refuse(404, "They are not in this team.")
  return member.role === "owner" ? refuse(403, "The owner stays until they hand the team to someone else.") : member
}

function setRole(call: Call): unknown {
  const { db, body } = call
  const team = managed(call)
  const member = { ...otherMember(call), role: oneOf(body, "role", ["admin", "member"]) }
  db.run("update team_members set role = ? where team = ? and account = ?", member.role, team.id, member.id)
  return toMember(member)
}

function removeMember(call: Call): void {
  dropMember(call.db, managed(call).id, otherMember(call).id)
}

function transferOwner(call: Call): unknown {
  const { db, account, body } = call
  const team = owned(call)
  const heir = text(body, "user_id")
  if (!roleIn(db, heir, team.id)) refuse(404, "They are not in this team.")
  db.run("update team_members set role = 'admin' where team = ? and account = ?", team.id, account.id)
  db.run("update team_members set role = 'owner' where team = ? and account = ?", team.id, heir)
  return toRecord(db, account, team)
}

function leaveTeam(call: Call): void {
  const { db, account } = call
  const team = own(call)
  if (roleIn(db, account.id, team.id) === "owner") refuse(409, "Hand the team to someone else before you leave.")
  dropMember(db, team.id, account.id)
}

function dropMember(db: Database, team: string, member: string): void {
  db.run("delete from team_members where team = ? and account = ?", team, member)
  withdrawShares(db, [member], memberIds(db, team))
}

const memberIds = (db: Database, team: string): string[] => db.all<Member>(memberSql, team).map(({ id }) => id)

// ---- invitations ----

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
  return call.db.all<Invite>(sql, managed(call).id, call.now).map(toInvite)
}

function invite(call: Call): Reply {
  const { db, services, body, now } = call
  const invite: Invite = {
    id: newId(),
    team: managed(call).id,
    code: newId(),
    email: emailAddress(body, "email"),
    role: oneOf(body, "role", ["admin", "member"]),
    expires_at: now + inviteLastsMs,
  }
  db.insert("team_invites", { ...invite })
  return created({ ...toInvite(invite), invite_url: `${services.base}/join/${invite.code}` })
}

function revokeInvite(call: Call): void {
  call.db.run("delete from team_invites where team = ? and id = ?", managed(call).id, call.params.invite!)
}

function joinLink(call: Call): unknown {
  const { link_code: code, link_role: role } = managed(call)
  return { enabled: code !== null, code, url: code && `${call.services.base}/join/${code}`, role }
}

function changeJoinLink(call: Call): unknown {
  const { db, body } = call
  const team = managed(call)
  const code = (!flag(body, "rotate") && team.link_code) || newId()
  db.update("teams", team.id, { link_code: code, link_role: oneOf(body, "role", ["admin", "member"]) })
  return joinLink(call)
}

function disableJoinLink(call: Call): void {
  call.db.update("teams", managed(call).id, { link_code: null })
}

function joinTeam({ db, account, body, now }: Call): unknown {
  const code = codeIn(text(body, "code"))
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
  return toRecord(db, account, teamById(db, opened.id))
}

/** People paste the code alone or the whole link. */
export const codeIn = (pasted: string): string => /([\w-]+)\/?$/.exec(pasted.trim())?.[1] ?? ""

// ---- setup ----

function chooseSetup(call: Call): unknown {
  const { db, account, body } = call
  const team = optionalText(body, "org_id")
  if (team && !isActiveMember(db, account.id, team)) refuse(404, "That team is not available to you.")
  return listTeams({ ...call, account: changeProfile(db, account, { setupTeam: team }) })
}

function presentation(call: Call): unknown {
  return toPresentation(own(call))
}

function toPresentation(team: TeamRow): unknown {
  const { branding = null, onboarding = null } = JSON.parse(team.setup) as Setup
  return { branding, onboarding, shared_connector_ids: [] }
}

function setPresentation(call: Call): unknown {
  const { db, body } = call
  const team = managed(call)
  const { branding: before } = JSON.parse(team.setup) as Setup
  const sent = optionalRecord(body, "branding")
  // The screen edits the colour alone; name and logo stay as they are.
  const branding = {
    app_name: before?.app_name ?? null,
    logo_url: before?.logo_url ?? null,
    accent: sent && optionalText(sent, "accent", { max: 7 }),
  }
  const onboarding = optionalRecord(body, "onboarding")
  changeSetup(db, team, { branding, onboarding: onboarding ? readOnboarding(onboarding) : {} })
  return toPresentation(teamById(db, team.id))
}

const readOnboarding = (sent: Body): JsonRecord => ({
  welcome_title: optionalText(sent, "welcome_title", { max: 200 }),
  welcome_message: optionalText(sent, "welcome_message", { max: 4_000 }),
  auto_connect_apps: ("auto_connect_apps" in sent ? list(sent, "auto_connect_apps") : []).filter(isRecord),
})

/** Keeps only what says something, so that an empty setup is empty. */
function changeSetup(db: Database, team: TeamRow, change: Partial<Setup>): void {
  const setup = Object.entries({ ...(JSON.parse(team.setup) as Setup), ...change }).filter(([, value]) =>
    saysSomething(value),
  )
  db.update("teams", team.id, { setup: JSON.stringify(Object.fromEntries(setup)) })
}

const saysSomething = (value: unknown): boolean =>
  Array.isArray(value) ? value.length > 0 : isRecord(value) ? Object.values(value).some(saysSomething) : Boolean(value)

/** What the account's record says of the team whose setup it has switched on. */
export function setupOf(db: Database, { id, profile }: Account): unknown {
  if (!profile.setupTeam || !isActiveMember(db, id, profile.setupTeam)) return null
  const team = teamById(db, profile.setupTeam)
  const setup = JSON.parse(team.setup) as Setup
  return {
    org_id: team.id,
    org_name: team.name,
    disabled_tabs: setup.disabled_tabs ?? [],
    system_prompt_append: setup.system_prompt_append ?? null,
    coding_models: setup.coding_models ?? [],
    model_allowlist: setup.model_allowlist ?? [],
    onboarding: setup.onboarding ?? null,
    branding: setup.branding ?? null,
  }
}

// ---- rights ----

const teamById = (db: Database, id: string): TeamRow => db.one<TeamRow>("select * from teams where id = ?", id)!

/** The team of the path, which for everybody but its members does not exist. */
function own({ db, account, params }: Call): TeamRow {
  if (!roleIn(db, account.id, params.team!)) refuse(404, "That team is not available to you.")
  return teamById(db, params.team!)
}

function managed(call: Call): TeamRow {
  const team = own(call)
  const isMember = roleIn(call.db, call.account.id, team.id) === "member"
  return isMember ? refuse(403, "Only the team's owner and admins can do that.") : team
}

function owned(call: Call): TeamRow {
  const team = own(call)
  const isOwner = roleIn(call.db, call.account.id, team.id) === "owner"
  return isOwner ? team : refuse(403, "Only the team's owner can do that.")
}
