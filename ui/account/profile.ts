import { type Fields, fieldsOf, isRecord, listOf, textOf } from "../../common/json.ts"
import type {
  Account,
  AccountRecord,
  AutoConnectApp,
  FeaturesRecord,
  MfaChallenge,
  Organization,
  OrgBranding,
  OrgConfig,
  OrgOnboarding,
  OrgPresentation,
} from "../../common/records/account.ts"
import type {
  TeamBrandingRecord,
  TeamPresentationRecord,
  TeamRecord,
  TeamSetupRecord,
  TeamWelcomeRecord,
} from "../../common/records/teams.ts"

// The records of the account's server as the page keeps them.

export function isMfaChallenge(answer: unknown): answer is MfaChallenge {
  return isRecord(answer) && Boolean(answer.mfaRequired)
}

export function mapAccountProfile(profile: unknown): Account {
  const user = fieldsOf<AccountRecord>(profile)
  const features = fieldsOf<FeaturesRecord>(user.features)
  return {
    id: textOf(user.id),
    email: textOf(user.email),
    displayName: textOf(user.display_name) || null,
    avatarUrl: textOf(user.avatar_url) || null,
    emailVerified: Boolean(user.email_verified),
    isAdmin: Boolean(user.is_admin),
    features: {
      cliEngines: Boolean(features.cli_engines ?? true),
      organizations: Boolean(features.organizations),
      connectors: Boolean(features.connectors),
      teams: Boolean(features.teams),
      humanizer: Boolean(features.humanizer),
      mfa: Boolean(features.mfa),
      sso: Boolean(features.sso),
    },
    orgConfig: isRecord(user.org_config) ? orgConfigOf(fieldsOf(user.org_config)) : null,
    mfaEnabled: Boolean(user.mfa_enabled),
    customInstructions: textOf(user.custom_instructions),
  }
}

function orgConfigOf(config: Fields<TeamSetupRecord>): OrgConfig {
  return {
    orgId: textOf(config.org_id),
    orgName: textOf(config.org_name),
    disabledTabs: textsOf(config.disabled_tabs),
    systemPromptAppend: textUnlessBlank(config.system_prompt_append),
    onboarding: onboardingOf(config.onboarding),
    codingModels: textsOf(config.coding_models),
    modelAllowlist: textsOf(config.model_allowlist),
    branding: isRecord(config.branding) ? appliedBranding(fieldsOf(config.branding)) : null,
  }
}

/** The accent goes into style sheets, so it has to be a colour. */
function appliedBranding({ app_name, logo_url, accent }: Fields<TeamBrandingRecord>): OrgBranding {
  const colour = textOf(accent).trim()
  return {
    appName: textUnlessBlank(app_name),
    logoUrl: textUnlessBlank(logo_url),
    accent: /^#[\da-f]{6}$/i.test(colour) ? colour : null,
  }
}

function onboardingOf(value: unknown): OrgOnboarding | null {
  if (!isRecord(value)) return null
  const { welcome_title, welcome_message, auto_connect_apps } = fieldsOf<TeamWelcomeRecord>(value)
  return {
    welcomeTitle: textOf(welcome_title) || null,
    welcomeMessage: textOf(welcome_message) || null,
    autoConnectApps: listOf(auto_connect_apps).flatMap(autoConnectApp),
  }
}

function autoConnectApp(value: unknown): readonly AutoConnectApp[] {
  if (typeof value === "string") return [{ id: value, mode: "prompt" }]
  if (!isRecord(value) || typeof value.id !== "string") return []
  return [{ id: value.id, mode: value.mode === "shared" ? "shared" : "prompt" }]
}

/** A team's presentation as its own settings edit it. */
export function mapOrgPresentation(value: unknown): OrgPresentation {
  const { branding, onboarding, shared_connector_ids } = fieldsOf<TeamPresentationRecord>(value)
  const { app_name, logo_url, accent } = fieldsOf<TeamBrandingRecord>(branding)
  return {
    branding: isRecord(branding)
      ? { appName: textOf(app_name) || null, logoUrl: textOf(logo_url) || null, accent: textOf(accent) || null }
      : null,
    onboarding: onboardingOf(onboarding),
    sharedConnectorIds: textsOf(shared_connector_ids),
  }
}

export function normalizeOrg(value: unknown): Organization {
  const org = fieldsOf<TeamRecord>(value)
  return {
    id: textOf(org.id),
    name: textOf(org.name),
    slug: textOf(org.slug),
    role: org.role === "owner" || org.role === "admin" ? org.role : "member",
    suspended: Boolean(org.suspended),
    memberCount: typeof org.member_count === "number" ? org.member_count : null,
    customizationActive: Boolean(org.customization_active),
    hasCustomization: Boolean(org.has_customization),
  }
}

function textsOf(value: unknown): readonly string[] {
  return listOf(value).filter((entry) => typeof entry === "string")
}

function textUnlessBlank(value: unknown): string | null {
  return textOf(value).trim() ? textOf(value) : null
}
