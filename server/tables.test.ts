import { assert, onTestFinished, test } from "vitest"
import { fnv1a } from "../common/hash.ts"
import { openDatabase } from "./database.ts"
import { areas } from "./routes/index.ts"

/** Each table and index as it is in the databases that people have. */
const inUse: Readonly<Record<string, string>> = {
  access_tokens: "1h7709f",
  access_tokens_by_session: "vv7jni",
  accounts: "b9dt9l",
  app_records: "13n2d2u",
  apps: "xeqfsp",
  apps_by_time: "n1yevo",
  automations: "cm53iy",
  automations_by_account: "l0w5q2",
  automations_by_time: "lsiv9g",
  brain_by_account: "f6n0b5",
  brain_by_team: "nt2tm3",
  brain_entries: "uipoq5",
  change_counter: "s7h556",
  chats: "j37j20",
  chats_by_change: "1ol5o7l",
  damage: "1r6oknn",
  document_shares: "1ecq61d",
  document_shares_by_account: "1azp36y",
  document_updates: "1qj0ew8",
  document_versions: "1xyms0y",
  document_versions_by_document: "1ae8a04",
  document_writers: "fh99vt",
  documents: "1eu2sa8",
  friend_requests: "13y4uvu",
  friend_requests_by_email: "1wfna6u",
  friendships: "1qlknh",
  linked_accounts: "79t15k",
  linked_accounts_by_account: "1bp3n1t",
  lost_documents: "1p3wnse",
  runs: "c2gehk",
  runs_by_status: "1jtp6qw",
  runs_listed: "r08img",
  sessions: "ljypc9",
  sessions_by_account: "l7c4fm",
  team_invite_makers: "x27fmp",
  team_invites: "jfqlw",
  team_members: "v45a7l",
  team_members_by_account: "199e1qa",
  teams: "1578oea",
  vault_notes: "hgz5tq",
  vault_notes_by_change: "8n8kv6",
  vault_notes_by_key: "40tthi",
  vaults: "t4l9mu",
  vaults_by_account: "ej8h0y",
  vaults_by_team: "aza71g",
}

test("a database that exists already has every column", () => {
  const database = openDatabase(
    ":memory:",
    areas.flatMap((area) => area.tables ?? []),
    0,
  )
  onTestFinished(() => database.close())
  const made = database.all<{ name: string; sql: string }>("select name, sql from sqlite_schema where sql is not null")
  for (const { name, sql } of made) {
    const form = (fnv1a(sql.replace(/\s+/g, " ")) >>> 0).toString(36)
    assert.property(inUse, name, `a new table or index. Add it above: ${name}: "${form}"`)
    assert.equal(
      form,
      inUse[name],
      `${name} has changed, but databases that exist keep their old one. Change it in them too, as \`prepared\` in server/database.ts says, and only then above`,
    )
  }
})
