import { isRecord, type JsonRecord, listOf } from "../../common/json.ts"
import type {
  TeamBrandingRecord,
  TeamPresentationRecord,
  TeamRecord,
  TeamSetupRecord,
  TeamWelcomeRecord,
} from "../../common/records/teams.ts"
import { type Account, changeProfile } from "../accounts.ts"
import type { Database } from "../database.ts"
import { type Body, list, optionalRecord, optionalText, textList } from "../fields.ts"
import type { Call, Route } from "../http.ts"
import { refuse } from "../refusals.ts"
import { isActiveMember, openTeam, type TeamRow, teamById, teamsOf, workspaceOf } from "../teams.ts"

export const routes: readonly Route[] = [
  ["PUT", "/v1/orgs/customization", chooseSetup],
  ["GET", "/v1/orgs/:team/presentation", presentation],
  ["PUT", "/v1/orgs/:team/presentation", setPresentation],
]

/** What a team sets for the members who have its setup switched on. */
interface Setup {
  readonly branding?: TeamBrandingRecord
  readonly onboarding?: TeamWelcomeRecord
  readonly system_prompt_append?: string
  readonly disabled_tabs?: readonly string[]
  readonly coding_models?: readonly string[]
  readonly model_allowlist?: readonly string[]
}

function chooseSetup(call: Call): readonly TeamRecord[] {
  const { db, account, body } = call
  const { team } = workspaceOf(call, optionalText(body, "org_id"))
  return teamsOf(db, changeProfile(db, account, { setupTeam: team }))
}

function presentation(call: Call): TeamPresentationRecord {
  return toPresentation(openTeam(call, "member"))
}

function toPresentation(team: TeamRow): TeamPresentationRecord {
  const { branding = null, onboarding = null } = JSON.parse(team.setup) as Setup
  return { branding, onboarding, shared_connector_ids: [] }
}

function setPresentation(call: Call): TeamPresentationRecord {
  const { db, body } = call
  const team = openTeam(call, "admin")
  const { branding: before } = JSON.parse(team.setup) as Setup
  const sent = optionalRecord(body, "branding")
  // The screen edits the colour alone; name and logo stay as they are.
  const branding = {
    app_name: before?.app_name ?? null,
    logo_url: before?.logo_url ?? null,
    accent: sent && optionalText(sent, "accent", { max: 7 }),
  }
  const onboarding = optionalRecord(body, "onboarding")
  changeSetup(db, team, { branding, onboarding: onboarding ? readOnboarding(onboarding) : undefined })
  return toPresentation(teamById(db, team.id))
}

const readOnboarding = (sent: Body): TeamWelcomeRecord => ({
  welcome_title: optionalText(sent, "welcome_title", { max: 200 }),
  welcome_message: optionalText(sent, "welcome_message", { max: 4_000 }),
  auto_connect_apps: ("auto_connect_apps" in sent ? list(sent, "auto_connect_apps") : []).filter(isRecord).map(readApp),
})

const readApp = (app: JsonRecord): JsonRecord =>
  app.mode === "shared"
    ? refuse(501, "Not saved: this server cannot sign others in through your account. Choose “Ask each member”.")
    : app

/** No app is shared here, whatever a stored setup asks for: every member signs in to their own account. */
const forMembers = (onboarding: TeamWelcomeRecord): TeamWelcomeRecord => ({
  ...onboarding,
  auto_connect_apps: listOf(onboarding.auto_connect_apps)
    .filter(isRecord)
    .map((app) => ({ ...app, mode: "prompt" })),
})

/** Changes of the rules that the members work under; a rule that was not sent stays. */
export function changePolicy(db: Database, team: TeamRow, sent: Body): void {
  const lists = (["disabled_tabs", "coding_models", "model_allowlist"] as const).filter((field) => field in sent)
  changeSetup(db, team, {
    ...Object.fromEntries(lists.map((field) => [field, textList(sent, field)])),
    ...("system_prompt_append" in sent && { system_prompt_append: optionalText(sent, "system_prompt_append") ?? "" }),
  })
}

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
export function setupOf(db: Database, { id, profile }: Account): TeamSetupRecord | null {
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
    onboarding: setup.onboarding ? forMembers(setup.onboarding) : null,
    branding: setup.branding ?? null,
  }
}
