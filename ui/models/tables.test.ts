import { expect, test } from "vitest"
import { hexToRgba } from "../../common/hexToRgba.ts"
import { smallModel, workingModel } from "../../common/models/ownModels.ts"
import { autoRouteCandidates } from "./autoRouter.ts"
import { connectorName, connectorsById, filterConnectors, remoteConnectors } from "./connectors.ts"
import {
  applyCliModelCatalog,
  CLI_ENGINES,
  cliEnginesAvailable,
  cliModelContextWindow,
  cliModelEfforts,
  flagCliModelUnavailable,
  isCliEngineEnabled,
} from "./engines.ts"
import { featuredModels } from "./featuredModels.ts"

test("the catalogue of apps answers by id, by name and by what an app does", () => {
  expect(remoteConnectors).toHaveLength(51)
  expect(filterConnectors("  ")).toBe(remoteConnectors)
  expect(filterConnectors("DMs").map(({ id }) => id)).toEqual(["slack"])
  expect(connectorsById.get("slack")!.blurb).toBe(
    "Work with your Slack: read and post messages across channels and DMs. Connect once with a sign-in — nothing to install.",
  )
  expect(["google_analytics", "my-new_app"].map(connectorName)).toEqual(["Google Analytics", "My New App"])
  expect(["#abc", "0061FF", "teal"].map((colour) => hexToRgba(colour, 0.5))).toEqual([
    "rgba(170, 187, 204, 0.5)",
    "rgba(0, 97, 255, 0.5)",
    "teal",
  ])
})

test("the pickers and the Auto router know the models that the application asks by itself", () => {
  for (const { id, slug } of [smallModel, workingModel]) {
    expect(featuredModels.find((row) => row.id === id)?.orSlug).toBe(slug)
    expect(autoRouteCandidates.map((row) => row.id)).toContain(id)
  }
})

test("command-line engines are switched off, and their menus follow the host and refusals", () => {
  expect([isCliEngineEnabled("claude"), isCliEngineEnabled("pmr"), cliEnginesAvailable(null)]).toEqual([
    false,
    true,
    false,
  ])
  expect([cliModelEfforts("claude", "haiku"), cliModelEfforts("claude", "gone").length]).toEqual([[], 6])
  expect([cliModelContextWindow("codex", "gpt-5.5"), cliModelContextWindow("grok")]).toEqual([400_000, 200_000])

  expect(applyCliModelCatalog({ codex: [{ id: "nameless" }] })).toBe(false)
  expect(applyCliModelCatalog({ codex: [{ id: "new", name: "New", efforts: ["low"] }] })).toBe(true)
  flagCliModelUnavailable("codex", "new")
  flagCliModelUnavailable("codex", "other")
  expect(CLI_ENGINES.codex.models.map(({ id, unavailable }) => [id, unavailable])).toEqual([
    [null, undefined],
    ["new", true],
    ["other", true],
  ])
})
