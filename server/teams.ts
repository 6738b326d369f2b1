import type { TeamRecord, TeamRole } from "../common/records/teams.ts"
import type { Account } from "./accounts.ts"
import type { Database } from "./database.ts"
import type { Call } from "./http.ts"
import { refuse } from "./refusals.ts"

/** Of a member. */
type Role = TeamRecord["role"]

export const teamTables = `
  create table if not exists teams (
    id text primary key,
    name text not null,
    suspended integer not null default 0,
    setup text not null,
    link_code text unique,
    link_role text not null default 'member'
  );
  create table if not exists team_members (
    team text not null references teams on delete cascade,
    account text not null references accounts on delete cascade,
    role text not null,
    joined_at integer not null,
    primary key (team, account)
  );
  create index if not exists team_members_by_account on team_members (account);
  create table if not exists team_invites (
    id text primary key,
    team text not null references teams on delete cascade,
    code text not null unique,
    email text not null,
    role text not null,
    expires_at integer not null
  );
  create table if not exists team_invite_makers (
    invite text primary key references team_invites on delete cascade,
    maker text not null
  )`

export interface TeamRow {
  readonly id: string
  readonly name: string
  readonly suspended: number
  readonly setup: string
  readonly link_code: string | null
  readonly link_role: TeamRole
}

export const teamById = (db: Database, id: string): TeamRow => db.one<TeamRow>("select * from teams where id = ?", id)!

export function roleIn(db: Database, account: string, team: string): Role | null {
  return (
    db.one<{ role: Role }>("select role from team_members where team = ? and account = ?", team, account)?.role ?? null
  )
}

/** A suspended team still lists, but gives its members nothing. */
export function isActiveMember(db: Database, account: string, team: string): boolean {
  const sql = "select 1 from team_members join teams on id = team where team = ? and account = ? and not suspended"
  return db.one(sql, team, account) !== undefined
}

/** The team of the path, which for everybody but its members does not exist. Refused to a lower role than this. */
export function openTeam({ db, account, params }: Call, least: Role): TeamRow {
  const role = roleIn(db, account.id, params.team!) ?? refuse(404, unavailable)
  if (least === "owner" && role !== "owner") refuse(403, "Only the team's owner can do that.")
  if (least === "admin" && role === "member") refuse(403, "Only the team's owner and admins can do that.")
  return teamById(db, params.team!)
}

const unavailable = "That team is not available to you."

/** The workspace that a request means: a team of the caller, or the caller's own when it names none. */
export function workspaceOf(
  { db, account }: Call,
  team: string | null,
): { account: string | null; team: string | null } {
  if (!team) return { account: account.id, team: null }
  if (!isActiveMember(db, account.id, team)) refuse(404, unavailable)
  return { account: null, team }
}

/** Before an account goes, its teams get a new owner: the oldest admin, else the oldest member. */
export function handOverTeams(db: Database, account: string): void {
  const owned = db.all<{ team: string }>("select team from team_members where account = ? and role = 'owner'", account)
  for (const { team } of owned) {
    const heir = db.one<{ account: string }>(
      "select account from team_members where team = ? and account <> ? order by role = 'admin' desc, joined_at limit 1",
      team,
      account,
    )
    if (heir) db.run("update team_members set role = 'owner' where team = ? and account = ?", team, heir.account)
    else db.run("delete from teams where id = ?", team)
  }
}

/** The teams of an account as it sees them. */
export function teamsOf(db: Database, account: Account): TeamRecord[] {
  return db
    .all<TeamRow>(
      "select teams.* from teams join team_members on team = id where account = ? order by name",
      account.id,
    )
    .map((team) => teamRecord(db, account, team))
}

export function teamRecord(db: Database, account: Account, team: TeamRow): TeamRecord {
  const members = db.one<{ count: number }>("select count(*) as count from team_members where team = ?", team.id)
  return {
    id: team.id,
    name: team.name,
    slug: team.name
      .toLowerCase()
      .replace(/[^\p{L}\p{N}]+/gu, "-")
      .replace(/^-|-$/g, ""),
    role: roleIn(db, account.id, team.id)!,
    suspended: team.suspended === 1,
    member_count: members!.count,
    customization_active: account.profile.setupTeam === team.id,
    has_customization: hasSetup(team),
  }
}

export const hasSetup = ({ setup }: TeamRow): boolean => Object.keys(JSON.parse(setup)).length > 0
