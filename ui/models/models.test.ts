import { afterEach, expect, test, vi } from "vitest"
import { parseByoModelId } from "../../common/models/byoModelId.ts"
import type { EngineEvent, ModelRequest } from "../../common/records/models.ts"
import { isCostCounted } from "./countedCost.ts"
import { featuredModels } from "./featuredModels.ts"
import { hostedCatalog } from "./hostedCatalog.ts"
import {
  effortsForModel,
  findModel,
  normalizeOpenRouterModels,
  orderEffortLevels,
  tierForOutputPrice,
} from "./modelRows.ts"
import { completeOnce, quickComplete } from "./oneShot.ts"

const ids = [
  ["byo:keys:gpt-4o", { group: "keys", model: "gpt-4o" }],
  ["byo:g:a:b", { group: "g", model: "a:b" }],
  ...["byo::x", "byo:g:", "byo:g", "auto", null].map((id) => [id, undefined] as const),
] as const

test.each(ids)("the own-key id %j is read as %j", (id, expected) => expect(parseByoModelId(id)).toEqual(expected))

test("rows of any origin are found, and the live list decides on their levels", () => {
  expect(orderEffortLevels(["high", "low", "turbo", "low"])).toEqual(["low", "high"])
  expect([undefined, 2, 2.01, 15, 15.5].map(tierForOutputPrice)).toEqual([1, 1, 2, 2, 3])
  expect(hostedCatalog.every(({ tier, outUsd }) => tier === tierForOutputPrice(outUsd))).toBe(true)

  const live = normalizeOpenRouterModels([{ id: "anthropic/claude-sonnet-5", efforts: [], audioIn: null }, {}, 7])
  expect(live).toEqual([
    {
      id: "anthropic/claude-sonnet-5",
      orSlug: "anthropic/claude-sonnet-5",
      provider: "Other",
      name: "anthropic/claude-sonnet-5",
      tier: 1,
      effort: [],
    },
  ])
  const lists = { byoModels: [], models: featuredModels, orAllModels: live }
  const sonnet = findModel("claude-sonnet-5", lists)
  expect([effortsForModel(sonnet, []), effortsForModel(sonnet, live)]).toEqual([["low", "medium", "high", "max"], []])
  expect(findModel("anthropic/claude-sonnet-4.5", lists)?.name).toBe("Claude Sonnet 4.5")
})

test("a cost is counted where the provider tells it, or a price is known", () => {
  const own = (provider: string, modelId: string, inUsd = 0) => {
    const byo = { group: "mine", groupLabel: "Mine", provider, modelId, reasoning: true }
    return { id: `byo:mine:${modelId}`, provider: "Mine", name: modelId, tier: 1 as const, inUsd, effort: [], byo }
  }
  const byoModels = [own("openai", "gpt-5.5", 1), own("openai", "odd"), own("deepinfra", "glm")]
  const routed = { byoModels, models: featuredModels, orAllModels: [] }
  const standIns = { provider: "OpenAI", group: "mine", models: [{ id: "odd" }] }
  const choices = [{ model: "claude-sonnet-5" }, { model: "auto" }, ...byoModels.map(({ id }) => ({ model: id }))]
  expect(choices.map((choice) => isCostCounted(choice, routed))).toEqual([true, true, true, false, true])
  expect(choices.map((choice) => isCostCounted(choice, { ...routed, standIns }))).toEqual([
    ...[false, false],
    ...[true, false, true],
  ])
  const answeredBy = (provider: string) => ({ ...routed, standIns: { provider, models: [{ id: "odd" }] } })
  expect(["OpenRouter", "OpenAI", ""].map((name) => isCostCounted({}, answeredBy(name)))).toEqual([
    ...[true, false, undefined],
  ])
  expect(["claude", "codex"].map((engine) => isCostCounted({ engine }, routed))).toEqual([true, false])
})

// ---- one question, one answer ----

afterEach(() => {
  vi.unstubAllGlobals()
  vi.useRealTimers()
})

function fakeStream(events: readonly Partial<EngineEvent>[]) {
  const sent: ModelRequest[] = []
  const stop = vi.fn()
  vi.stubGlobal("pmr", {
    aiStream: (request: ModelRequest, onEvent: (event: unknown) => void) => {
      sent.push(request)
      for (const event of events) onEvent(event)
      return stop
    },
  })
  return { sent, stop }
}

test("a question answers with the whole text, or fails with the host's sentence", async () => {
  const { sent } = fakeStream([{ type: "text", text: "Par" }, { type: "done", content: " Paris " } as never])
  expect(await quickComplete("s", "u")).toBe("Paris")
  expect(sent[0]).toEqual({
    model: "anthropic/claude-haiku-4.5",
    messages: [
      { role: "system", content: "s" },
      { role: "user", content: "u" },
    ],
    tools: [],
  })
  fakeStream([{ type: "error", error: "No credit." }])
  await expect(completeOnce({ model: "m", system: "s", user: "u" })).rejects.toThrow("No credit.")
  vi.unstubAllGlobals()
  await expect(quickComplete("s", "u")).rejects.toThrow("no engine")
})

test("a slow answer is cut at the limit and stopped", async () => {
  vi.useFakeTimers()
  const { stop } = fakeStream([{ type: "text", text: "Half an" }])
  const answer = quickComplete("s", "u", undefined, 500)
  await vi.advanceTimersByTimeAsync(500)
  expect(await answer).toBe("Half an")
  expect(stop).toHaveBeenCalledOnce()
})
