import { expect, test } from "vitest"
import { mapAccountProfile, normalizeOrg } from "./profile.ts"

test("an account without a team has its switches at their defaults", () => {
  const account = mapAccountProfile({
    id: "a",
    email: "ada@example.org",
    features: { teams: 1 },
    custom_instructions: 7,
  })
  expect(account).toMatchObject({ displayName: null, orgConfig: null, mfaEnabled: false, customInstructions: "" })
  expect(account.features).toMatchObject({ cliEngines: true, teams: true, organizations: false })
})

const branding = [
  ["#7AA2F7 ", "#7AA2F7"],
  ["7AA2F7", null],
  ["#abc", null],
  ["red;}", null],
] as const

test.each(branding)("a team's accent %j is taken as %j", (accent, expected) => {
  const org_config = {
    system_prompt_append: "  ",
    branding: { accent, app_name: " " },
    onboarding: { auto_connect_apps: ["slack", { id: "github", mode: "shared" }, { id: "jira", mode: "x" }, 5] },
  }
  const { orgConfig } = mapAccountProfile({ org_config })
  expect(orgConfig).toMatchObject({ systemPromptAppend: null, branding: { accent: expected, appName: null } })
  expect(orgConfig!.onboarding!.autoConnectApps).toEqual([
    { id: "slack", mode: "prompt" },
    { id: "github", mode: "shared" },
    { id: "jira", mode: "prompt" },
  ])
})

test("a team record is read with care", () => {
  expect(normalizeOrg({ id: "o", name: "N", slug: "n", member_count: "3", suspended: null })).toEqual({
    id: "o",
    name: "N",
    slug: "n",
    role: "member",
    suspended: false,
    memberCount: null,
    customizationActive: false,
    hasCustomization: false,
  })
})
